// In unit tests, the PC's memory is treated as unlimited.
#include "kernel/memory/malloc.h"

u64 KSQ_heap_free() { return u64{1} << 40; }
