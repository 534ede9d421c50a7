// The translation contexts: the page tables for the addresses that the GPU's work uses. The host writes these tables.
#pragma once
#include "common/types.h"

// Makes the GPU discard cached entries of a context's page tables if the host has changed them. The caller must hold
// kpqWorkStateLock.
void refresh_translation(u32 context);
void reload_page_tables(u32 context);  // discards the cached entries even if the tables have not changed

// Makes the GPU discard the cached entries of all contexts, and write its cached data to memory.
void kpqHALMaintenance();
// Call after the GPU was switched on: sets the addresses of all page tables.
void kpqLoadTranslationContexts();
