// Queries and operations of the core's caches.
#pragma once
#include "common/types.h"

enum class CacheOperation { clean, invalidate, clean_invalidate, clean_for_instructions };

#ifdef __aarch64__
#include "kernel/core/context.h"

inline u64 read_cache_levels() { return KSQ_READ_REGISTER(clidr_el1); }
inline u64 read_cache_line_sizes() { return KSQ_READ_REGISTER(ctr_el0); }
inline u64 read_cache_size(u32 level, bool instruction) {
  KSQ_WRITE_REGISTER(csselr_el1, level << 1 | u32{instruction});
  asm volatile("isb" ::: "memory");
  return KSQ_READ_REGISTER(ccsidr_el1);
}

template <CacheOperation operation>
void maintain_line(u64 address) {
  switch (operation) {
    case CacheOperation::clean: asm volatile("dc cvac, %0" ::"r"(address) : "memory"); break;
    case CacheOperation::invalidate: asm volatile("dc ivac, %0" ::"r"(address) : "memory"); break;
    case CacheOperation::clean_invalidate: asm volatile("dc civac, %0" ::"r"(address) : "memory"); break;
    case CacheOperation::clean_for_instructions: asm volatile("dc cvau, %0" ::"r"(address) : "memory"); break;
  }
}
inline void finish_cache_operations() { asm volatile("dsb sy" ::: "memory"); }
inline void invalidate_instruction_cache() { asm volatile("ic ialluis\n dsb sy\n isb" ::: "memory"); }
#else
u64 read_cache_levels();
u64 read_cache_line_sizes();
u64 read_cache_size(u32 level, bool instruction);
void maintain_line(CacheOperation operation, u64 address);
template <CacheOperation operation>
void maintain_line(u64 address) {
  maintain_line(operation, address);
}
void finish_cache_operations();
void invalidate_instruction_cache();
#endif
