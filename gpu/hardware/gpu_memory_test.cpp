#include "gpu/hardware/gpu_memory.h"

#include <gtest/gtest.h>

#include <map>

#include "gpu/hardware/gpu.h"
#include "gpu/reports/host_ring.h"
#include "kernel/memory/mc.h"
#include "kernel/memory/mmu.h"
#include "kernel/native/mmu.h"
#include "kernel/native/registers.h"
#include "soc/gpu/request_registers.h"

GpuInitData kpqInitData;
GpuSharedRecords kpqShared;
RegisterWindow kpqGpu;
volatile u32 kpqRecoveryFlag;

namespace {
constexpr u64 kRoot = 0x9'0000'0000, kSecond = kRoot + 0x4000, kThird = kRoot + 0x8000, kPage = kGpuPageSize;
constexpr u64 kWindow = kGpuMemoryWindowsStart, kMappingWindowSize = 8 << 20;
alignas(8) u8 tables[3 * kPage];
u64 page_tables[kGpuTranslationContextCount];
u32 registered, context_tag;

u64& entry(u64 physical) { return reinterpret_cast<u64&>(tables[physical - kRoot]); }
}  // namespace

u32 current_log_source() { return context_tag; }

KSQ_status KSQ_mc_register_remote(u64 physical, u64 size, void** address, KSQ_mc_cookie* cookie, u32) {
  EXPECT_TRUE(physical >= kRoot && physical + size <= kRoot + sizeof tables);
  *address = &tables[physical - kRoot];
  *cookie = nullptr;
  ++registered;
  return KSQ_ST_OK;
}
KSQ_status KSQ_mc_assume(KSQ_mc_cookie) { return KSQ_ST_OK; }
KSQ_status KSQ_mc_release(KSQ_mc_cookie, bool) { return KSQ_ST_OK; }
KSQ_status KSQ_mc_destroy(KSQ_mc_cookie) {
  --registered;
  return KSQ_ST_OK;
}

namespace {
class GpuMemoryRanges : public testing::Test {
 protected:
  // Maps GPU addresses from 0: page n is at physical page 100 + n.
  GpuMemoryRanges() {
    kpqInitData.gpu_page_size = kPage;
    kpqInitData.table_levels[0] = {.index_shift = 32, .output = ~u64{0}};
    kpqInitData.table_levels[0].output_to = 12;
    kpqInitData.table_levels[1] = {
        .entry_size = 8, .index_shift = 25, .valid = 1, .output = -kPage, .index = 0xFE00'0000};
    kpqInitData.table_levels[2] = {.entry_size = 8, .index_shift = 14, .output = -kPage, .index = 0x1FF'C000};
    reinterpret_cast<u32&>(tables[0]) = kSecond >> 12;
    entry(kSecond) = kThird | 1;
    for (u64 n = 0; n < kPage / 8; ++n) entry(kThird + 8 * n) = (100 + n) * kPage;
    page_tables[7] = kRoot;
    kpqShared.page_tables = page_tables;
    kpqGpu = {registers_.base, registers_.size, true};
  }
  ~GpuMemoryRanges() {
    EXPECT_EQ(registered, 0u);
    EXPECT_TRUE(native_pages.empty());
  }

  soc::GpuRequestRegisters gpu_;
  NativeRegisterWindow registers_{0x1'0000'0000, 0x2'0000, gpu_};
};

TEST_F(GpuMemoryRanges, MapThePhysicalPagesBehindAGpuAddress) {
  const MappedGpuRange range(3 * kPage + 0x123, 7, kPage);
  EXPECT_EQ(range.as<u8>(), reinterpret_cast<u8*>(kWindow + 0x123));
  EXPECT_EQ(KSQ_mmu_virt_to_phys(virtual_page(kWindow)), 103 * kPage);
  EXPECT_EQ(KSQ_mmu_virt_to_phys(virtual_page(kWindow + kPage)), 104 * kPage) << "it ends in the next page";
  EXPECT_EQ(native_pages.size(), 2 * kPage / kPageSize);
  EXPECT_EQ(gpu_.get(0x18030), 0x700'F000u);
}

TEST_F(GpuMemoryRanges, AreLimitedToTwoPerThread) {
  for (context_tag = 0; context_tag < kGpuLogSourceCount; ++context_tag) {
    const MappedGpuRange first(0, 7, 1), second(kPage, 7, 1), third(0, 7, 1);
    EXPECT_EQ(first.as<u8>(), reinterpret_cast<u8*>(kWindow + 2 * context_tag * kMappingWindowSize));
    EXPECT_EQ(second.as<u8>(), first.as<u8>() + kMappingWindowSize);
    EXPECT_FALSE(third);
  }
  context_tag = 0;
}

TEST_F(GpuMemoryRanges, RejectPartlyMappedOrTooLargeRanges) {
  EXPECT_TRUE(MappedGpuRange(0, 7, kMappingWindowSize));
  EXPECT_FALSE(MappedGpuRange(0, 7, kMappingWindowSize + 1));
  EXPECT_FALSE(MappedGpuRange(1, 7, kMappingWindowSize));
  EXPECT_FALSE(MappedGpuRange(0, 7, ~u64{0}));
  EXPECT_FALSE(MappedGpuRange(0, kGpuTranslationContextCount, 1));
  EXPECT_FALSE(MappedGpuRange((u64{1} << 25) - kPage, 7, 2 * kPage)) << "the second page has no table";
  EXPECT_FALSE(MappedGpuRange(0, 8, 1)) << "nor has this context";
  EXPECT_TRUE(MappedGpuRange(1, 8, 0)) << "nothing needs none";
  EXPECT_FALSE(MappedGpuRange(u64{1} << 50, 7, 1)) << "behind the first table";
}
}  // namespace
