// Cache maintenance for address ranges, to exchange data with other processors.
#pragma once
#include "common/types.h"

void KSQ_cache_clean(const void* address, u64 size);
void KSQ_cache_clean_invalidate(const void* address, u64 size);
void KSQ_dcache_invalidate(const void* address, u64 size);
void KSQ_dcache_clean_invalidate_whole();
void _ksq_dcache_clean_whole();
void _ksq_cache_op_range(const void* address, u64 size, bool clean, bool invalidate);
void _ksq_icache_sync(const void* address, u64 size);  // required after writing code
u32 KSQ_cache_get_line_size();
u32 KSQ_cache_get_instruction_line_size();
u32 _ksq_cache_largest_line_size();  // minimum unit for passing memory to another processor
void _ksq_arch_cache_init();
