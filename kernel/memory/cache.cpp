#include "kernel/memory/cache.h"

#include <algorithm>

#include "common/fields.h"
#include "kernel/memory/cache_operations.h"
#include "kernel/memory/order.h"
#include "kernel/memory/whole_cache.h"

namespace {
struct {
  u64 whole_cache_threshold;        // size of the largest cache level; 0: no cache
  u32 data_line, instruction_line;  // the smallest line sizes
  u32 largest_line;
} caches;

union CacheLevels {
  u64 word = 0;
  u32 type(u32 level) const {
    const u32 first_bit = 3 * level;
    return word >> first_bit & 7;
  }
};
enum CacheType : u32 { kInstruction = 1, kData = 2, kSeparate = 3, kUnified = 4 };

union CacheSize {
  u64 word = 0;
  Field64<0, 2> line;
  Field64<3, 12> last_way;
  Field64<13, 27> last_set;

  u32 line_size() const { return 16u << +line; }
  u64 size() const { return line_size() * (last_way + 1) * (last_set + 1); }
};

union SmallestLineSizes {
  u64 word = 0;
  Field64<0, 3> instruction;
  Field64<16, 19> data;
};

void read_cache_geometry(u32 level, u32 type) {
  if (type == kData || type == kSeparate || type == kUnified) {
    const CacheSize data{read_cache_size(level, false)};
    caches.whole_cache_threshold = std::max(caches.whole_cache_threshold, data.size());
    caches.largest_line = std::max(caches.largest_line, data.line_size());
  }
  if (level == 0 && (type == kInstruction || type == kSeparate))
    caches.largest_line = std::max(caches.largest_line, CacheSize{read_cache_size(0, true)}.line_size());
}

template <CacheOperation operation>
void maintain_cache_lines(u64 start, u64 end) {
  const u64 line = caches.data_line;
  for (u64 at = start & -line; at < end; at += line) maintain_line<operation>(at);
}

// Invalidates a range of the caches. Its first and last line may also contain other data, so these lines are cleaned
// first. The caller has just been notified that another device has filled the memory. Without the barrier, the core
// could invalidate the lines before it has received this notification, and then fetch old data into the caches again.
void invalidate_lines(u64 start, u64 end) {
  const u64 line = caches.largest_line;  // a power of two
  const u64 first_whole = (start + line - 1) & -line;
  const u64 behind_whole = end & -line;
  memory_barrier();
  if (first_whole >= behind_whole) return maintain_cache_lines<CacheOperation::clean_invalidate>(start, end);
  maintain_cache_lines<CacheOperation::clean_invalidate>(start, first_whole);
  maintain_cache_lines<CacheOperation::invalidate>(first_whole, behind_whole);
  maintain_cache_lines<CacheOperation::clean_invalidate>(behind_whole, end);
}
}  // namespace

void _ksq_arch_cache_init() {
  caches = {.largest_line = 1};
  const CacheLevels levels{read_cache_levels()};
  for (u32 level = 0; level < 3; ++level) read_cache_geometry(level, levels.type(level));
  const SmallestLineSizes lines{read_cache_line_sizes()};
  caches.data_line = 4u << +lines.data;
  caches.instruction_line = 4u << +lines.instruction;
}

void _ksq_cache_op_range(const void* address, u64 size, bool clean, bool invalidate) {
  const u64 start = reinterpret_cast<u64>(address);
  const u64 end = start + size;
  if (!clean)
    invalidate_lines(start, end);
  else if (invalidate)
    maintain_cache_lines<CacheOperation::clean_invalidate>(start, end);
  else
    maintain_cache_lines<CacheOperation::clean>(start, end);
  finish_cache_operations();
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

// Invalidates line by line for any size: invalidating the whole cache would discard other data.
void KSQ_dcache_invalidate(const void* address, u64 size) {
  if (caches.whole_cache_threshold) _ksq_cache_op_range(address, size, false, true);
}

void _ksq_dcache_clean_whole() { arm_do_whole_dcache(1, 0); }
void KSQ_dcache_clean_invalidate_whole() { arm_do_whole_dcache(1, 1); }

void arm_do_whole_dcache(u32 operation, u32 flag) {
  constexpr u32 kInvalidate = 2;
  dcache_op_poc(flag & 1 ? operation | kInvalidate : operation);
}

void _ksq_icache_sync(const void* address, u64 size) {
  const u64 start = reinterpret_cast<u64>(address);
  maintain_cache_lines<CacheOperation::clean_for_instructions>(start, start + size);
  finish_cache_operations();
  invalidate_instruction_cache();
}

u32 KSQ_cache_get_line_size() { return caches.data_line; }
u32 KSQ_cache_get_instruction_line_size() { return caches.instruction_line; }
u32 _ksq_cache_largest_line_size() { return caches.largest_line; }
