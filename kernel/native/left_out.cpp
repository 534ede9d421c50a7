// Nothing stands in for these modules, which speak to the core or would take the PC's place: a test that gets as far
// defines what it needs of them.
#include "kernel/boot/cpu.h"
#include "kernel/boot/patches.h"
#include "kernel/exceptions/wait.h"
#include "kernel/memory/malloc.h"
