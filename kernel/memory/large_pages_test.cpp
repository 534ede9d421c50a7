// Repeats the tests of the translation tables with 16 KB pages.
#define KSQ_PAGE_SIZE 16384
#include "kernel/memory/descriptor.cpp"
#include "kernel/memory/vm_vmsa.cpp"
#include "kernel/memory/vm_vmsa_test.cpp"
