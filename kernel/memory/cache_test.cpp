#include "kernel/memory/cache.h"

#include <gtest/gtest.h>

#include <vector>

#include "kernel/memory/cache_operations.h"
#include "kernel/memory/whole_cache.h"

namespace {
// Simulated caches: 32 KB for data with 64-byte lines, one for instructions, and a shared one with 256 KB.
bool has_caches;
constexpr u64 kLevels = 3 | 4 << 3 | 2 << 24 | 1 << 21;
constexpr u64 kSmallestLines = 4 << 16 | 3;  // 64 bytes for data, 32 bytes for instructions
constexpr u64 size_of(u64 line_log2, u64 ways, u64 sets) {
  return (line_log2 - 4) | (ways - 1) << 3 | (sets - 1) << 13;
}
constexpr u64 kMaxSize = 256 << 10;

using enum CacheOperation;
struct Step {
  CacheOperation operation;
  u64 address;
  bool operator==(const Step&) const = default;
};
std::vector<Step> steps;
std::vector<u32> whole;
bool finished;
}  // namespace

u64 read_cache_levels() { return has_caches ? kLevels : 0; }
u64 read_cache_line_sizes() { return kSmallestLines; }
u64 read_cache_size(u32 level, bool instruction) {
  if (level == 1) return size_of(7, 8, 256);
  return instruction ? size_of(5, 2, 512) : size_of(6, 4, 128);
}
void maintain_line(CacheOperation operation, u64 address) {
  finished = false;
  steps.push_back({operation, address});
}
void finish_cache_operations() { finished = true; }
void invalidate_instruction_cache() {}
void dcache_op_poc(u32 operation) { whole.push_back(operation); }

namespace {
class Cache : public testing::Test {
 protected:
  Cache() {
    has_caches = true;
    _ksq_arch_cache_init();
    steps.clear();
    whole.clear();
  }
  static const void* at(u64 address) { return reinterpret_cast<const void*>(address); }
  using Steps = std::vector<Step>;
};

TEST_F(Cache, DeterminesItsLineSizes) {
  EXPECT_EQ(KSQ_cache_get_line_size(), 64u);
  EXPECT_EQ(KSQ_cache_get_instruction_line_size(), 32u);
  EXPECT_EQ(_ksq_cache_largest_line_size(), 128u);
}

TEST_F(Cache, OperatesOnEveryLineOfTheRange) {
  KSQ_cache_clean(at(0x1030), 0x50);
  EXPECT_EQ(steps, (Steps{{clean, 0x1000}, {clean, 0x1040}}));
  EXPECT_TRUE(finished);
  steps.clear();
  KSQ_cache_clean_invalidate(at(0x103F), 2);
  EXPECT_EQ(steps, (Steps{{clean_invalidate, 0x1000}, {clean_invalidate, 0x1040}}));
  steps.clear();
  KSQ_cache_clean(at(0x1000), 0);
  EXPECT_EQ(steps, Steps{});
}

// The second-level cache has lines of 128 bytes. If the range covers only a part of such a line, the line is also
// cleaned.
TEST_F(Cache, InvalidationPreservesNeighbouringData) {
  const struct {
    u64 address, size;
    Steps steps;
  } cases[] = {
      {0x1000, 0x80, {{invalidate, 0x1000}, {invalidate, 0x1040}}},
      {0x1010, 0x30, {{clean_invalidate, 0x1000}}},
      {0x1010, 0x10, {{clean_invalidate, 0x1000}}},
      {0x1040, 0x80, {{clean_invalidate, 0x1040}, {clean_invalidate, 0x1080}}},
      {0x1070,
       0xA0,
       {{clean_invalidate, 0x1040}, {invalidate, 0x1080}, {invalidate, 0x10C0}, {clean_invalidate, 0x1100}}},
  };
  for (const auto& expected : cases) {
    steps.clear();
    KSQ_dcache_invalidate(at(expected.address), expected.size);
    EXPECT_EQ(steps, expected.steps) << expected.address << ", " << expected.size;
  }
}

TEST_F(Cache, CleansTheWholeCacheForLargeRanges) {
  KSQ_cache_clean(at(0), kMaxSize - 1);
  EXPECT_EQ(steps.size(), kMaxSize / 64);
  EXPECT_EQ(whole, std::vector<u32>{});
  KSQ_cache_clean(at(0), kMaxSize);
  KSQ_cache_clean_invalidate(at(0), kMaxSize);
  EXPECT_EQ(whole, (std::vector<u32>{1, 3}));
  steps.clear();
  KSQ_dcache_invalidate(at(0), kMaxSize);
  EXPECT_EQ(steps.size(), kMaxSize / 64);
}

TEST_F(Cache, MaintenanceIsSkippedIfTheCoreHasNoCaches) {
  has_caches = false;
  _ksq_arch_cache_init();
  KSQ_cache_clean(at(0), 64);
  KSQ_cache_clean_invalidate(at(0), kMaxSize);
  KSQ_dcache_invalidate(at(0), 64);
  EXPECT_EQ(steps, Steps{});
  EXPECT_EQ(whole, std::vector<u32>{});
}
}  // namespace
