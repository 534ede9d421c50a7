// The contexts in which the GPU translates the addresses of work. Their page tables are the host's.
#pragma once
#include "common/types.h"

// Has the GPU forget what it knows of a context's tables, if the host has changed them since. With kpqWorkStateLock.
void refresh_translation(u32 context);
void reload_translation(u32 context);  // in any case

void kpqHALMaintenance();           // the same for all of them, and what the GPU has written reaches memory
void kpqLoadTranslationContexts();  // tells the GPU where all their tables begin, after it was off
