// The application's own heap, which `new` takes from: the memory behind the image, and what the host adds. When it is
// used up, the kernel's heap serves.
#pragma once
#include "common/types.h"

void framework_heap_init();                      // before the first `new`
void framework_heap_add(u64 address, u64 size);  // of the host's memory, for good
u64 framework_heap_size();
u64 framework_heap_free();
