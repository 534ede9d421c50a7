// The PC's memory does not run out.
#include "kernel/memory/malloc.h"

u64 KSQ_heap_free() { return u64{1} << 40; }
