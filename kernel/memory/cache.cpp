#include "kernel/memory/cache.h"

#include <algorithm>
#include <iterator>

#include "common/fields.h"
#include "kernel/exceptions/context.h"
#include "kernel/exceptions/whole_cache.h"

namespace {
struct Geometry {
  u32 line_size, ways, sets;
  u64 size() const { return u64{line_size} * ways * sets; }
};

struct {
  u64 whole_cache_threshold;  // the size of the largest level; 0: no cache
  u32 level_of_coherency, level_of_unification;
  u32 data_line, instruction_line;  // the smallest ones
  Geometry data[3], instruction;
  u32 largest_line;
} caches;

union CacheLevels {
  u64 word = 0;
  Field64<21, 23> unification;
  Field64<24, 26> coherency;
  u32 type(u32 level) const { return word >> 3 * level & 7; }
};
enum CacheType : u32 { kInstruction = 1, kData = 2, kSeparate = 3, kUnified = 4 };

union CacheSize {
  u64 word = 0;
  Field64<0, 2> line;
  Field64<3, 12> last_way;
  Field64<13, 27> last_set;
};

union CacheLines {
  u64 word = 0;
  Field64<0, 3> instruction;
  Field64<16, 19> data;
};

Geometry read_geometry(u32 level, bool instruction) {
  KSQ_WRITE_REGISTER(csselr_el1, level << 1 | u64{instruction});
  asm volatile("isb" ::: "memory");
  const CacheSize size{KSQ_READ_REGISTER(ccsidr_el1)};
  const Geometry geometry{16u << +size.line, static_cast<u32>(size.last_way) + 1,
                          static_cast<u32>(size.last_set) + 1};
  caches.largest_line = std::max(caches.largest_line, geometry.line_size);
  return geometry;
}

void read_level(u32 level, u32 type) {
  if (type == kData || type == kSeparate || type == kUnified) {
    caches.data[level] = read_geometry(level, false);
    caches.whole_cache_threshold = std::max(caches.whole_cache_threshold, caches.data[level].size());
  }
  if (level == 0 && (type == kInstruction || type == kSeparate)) caches.instruction = read_geometry(0, true);
}
}  // namespace

void _ksq_arch_cache_init() {
  const CacheLevels levels{KSQ_READ_REGISTER(clidr_el1)};
  caches.level_of_coherency = static_cast<u32>(levels.coherency);
  caches.level_of_unification = static_cast<u32>(levels.unification);
  for (u32 level = 0; level < std::size(caches.data); ++level) read_level(level, levels.type(level));
  const CacheLines lines{KSQ_READ_REGISTER(ctr_el0)};
  caches.data_line = 4u << +lines.data;
  caches.instruction_line = 4u << +lines.instruction;
}

void _ksq_cache_op_range(const void* address, u64 size, bool clean, bool invalidate) {
  const u64 start = reinterpret_cast<u64>(address), end = start + size, line = caches.data_line;
  for (u64 at = start & -line; at < end; at += line) {
    if (clean && invalidate)
      asm volatile("dc civac, %0" ::"r"(at) : "memory");
    else if (clean)
      asm volatile("dc cvac, %0" ::"r"(at) : "memory");
    else
      asm volatile("dc ivac, %0" ::"r"(at) : "memory");
  }
  asm volatile("dsb sy" ::: "memory");
}

void KSQ_cache_clean(const void* address, u64 size) {
  if (!caches.whole_cache_threshold) return;
  if (size >= caches.whole_cache_threshold) return _ksq_dcache_clean_whole();
  _ksq_cache_op_range(address, size, true, false);
}

void KSQ_cache_clean_invalidate(const void* address, u64 size) {
  if (!caches.whole_cache_threshold) return;
  if (size >= caches.whole_cache_threshold) return KSQ_dcache_clean_invalidate_whole();
  _ksq_cache_op_range(address, size, true, true);
}

// Never by the whole cache, which holds the data of others, too.
void KSQ_dcache_invalidate(const void* address, u64 size) {
  if (caches.whole_cache_threshold) _ksq_cache_op_range(address, size, false, true);
}

void _ksq_dcache_clean_whole() { arm_do_whole_dcache(1, 0); }
void KSQ_dcache_clean_invalidate_whole() { arm_do_whole_dcache(1, 1); }

void arm_do_whole_dcache(u32 operation, u32 flag) { dcache_op_poc(operation | (flag & 1) << 1); }

void _ksq_icache_sync(const void* address, u64 size) {
  const u64 start = reinterpret_cast<u64>(address), end = start + size;
  for (u64 at = start & -u64{caches.data_line}; at < end; at += caches.data_line)
    asm volatile("dc cvau, %0" ::"r"(at) : "memory");
  asm volatile("dsb ish\n ic ialluis\n dsb ish\n isb" ::: "memory");
}

u32 KSQ_cache_get_line_size() { return caches.data_line; }
u32 KSQ_cache_get_instruction_line_size() { return caches.instruction_line; }
u32 _ksq_cache_largest_line_size() { return caches.largest_line; }
