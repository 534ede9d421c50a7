#include "hub/framework/dram/access.h"

#include <gtest/gtest.h>

#include "hub/framework/devices.h"
#include "hub/framework/patches.h"
#include "kernel/memory/mapping.h"
#include "kernel/memory/mmu.h"
#include "kernel/native/mmu.h"
#include "kernel/native/stopped.h"
#include "kernel/power/power.h"

// An overlay with two pages of code and one of data.
asm(R"(
  .pushsection .data
  .balign 4096
  .globl __hmx_dram_code_start, __hmx_dram_code_end, __hmx_dram_data_start, __hmx_dram_data_end
  __hmx_dram_code_start: .skip 5000
  __hmx_dram_code_end: .balign 4096
  __hmx_dram_data_start: .skip 300
  __hmx_dram_data_end:
  .popsection
)");
extern "C" char __hmx_dram_code_start[], __hmx_dram_data_start[];

Patch<u64> hub_patch_dram_code{.value = 0x9'0000'0000}, hub_patch_dram_data{.value = 0x9'0001'0000};
const KSQ_dev_method kPowerDomainMethods[1]{};
PowerDomain power_domains[4] = {{{}, {}}, {{}, {}}, {{}, {}}, {{}, {}}};

namespace {
bool dram_is_watched = true;
}  // namespace
void PowerDomain::set_watchdog_enabled(bool on) {
  EXPECT_EQ(this, &power_domains[1]);
  dram_is_watched = on;
}

namespace {
const VirtualPage kCodeRange = virtual_page(__hmx_dram_code_start),
                  kDataRange = virtual_page(__hmx_dram_data_start);
constexpr u64 kDataSize = 300;

struct Dram : testing::Test {
  Dram() { _ksq_lower_space.pages = u64{1} << 47 >> kPageShift; }  // accept the test's own addresses

  static void expect_mapped() {
    ASSERT_EQ(native_pages.size(), 3u);
    for (u64 i = 0; i < 2; ++i) {
      EXPECT_EQ(native_pages[kCodeRange + i].attributes, kCodeMappingFlags);
      EXPECT_EQ(native_pages[kCodeRange + i].physical, physical_page(0x9'0000'0000) + i);
    }
    EXPECT_EQ(native_pages[kDataRange].attributes, kDataMappingFlags);
    EXPECT_EQ(native_pages[kDataRange].physical, physical_page(0x9'0001'0000));
  }
};

TEST_F(Dram, IsMappedWhileThereAreReferences) {
  const u64 data = address_of(kDataRange);
  native_cache_operations.clear();
  DRAMAccess::acquire();
  expect_mapped();
  DRAMAccess::acquire();
  DRAMAccess::release();
  expect_mapped();
  EXPECT_EQ(native_cache_operations,
            (std::vector<NativeCacheOperation>{{NativeCacheOperation::invalidate, data, kDataSize}}));
  DRAMAccess::release();
  EXPECT_TRUE(native_pages.empty());
  EXPECT_EQ(native_cache_operations.back(),
            (NativeCacheOperation{NativeCacheOperation::clean, data, kDataSize}));
  EXPECT_THROW(DRAMAccess::release(), Stopped);
}

TEST_F(Dram, IsMappedWhileTheCoprocessorIsPoweredOn) {
  const auto change = [](u32 to) { DRAMAccess::powerStateChanged(nullptr, {0, to}); };
  for (int i = 0; i < 2; ++i) {
    change(KSQ_POWER_ON);
    change(KSQ_POWER_ON);
    expect_mapped();
    EXPECT_FALSE(dram_is_watched);
    change(KSQ_POWER_NAP);
    change(KSQ_POWER_OFF);
    EXPECT_TRUE(native_pages.empty());
    EXPECT_TRUE(dram_is_watched);
  }
}

TEST_F(Dram, AccessStopsTheImageIfTheHostHasNotLoadedTheCode) {
  hub_patch_dram_code.value = 0;
  EXPECT_THROW(DRAMAccess::acquire(), Stopped);
}
}  // namespace
