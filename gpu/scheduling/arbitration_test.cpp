#include "gpu/scheduling/arbitration.h"

#include <gtest/gtest.h>

#include "gpu/hardware/gpu.h"
#include "gpu/memory/init_data.h"
#include "gpu/memory/settings.h"
#include "gpu/scheduling/gpu_time.h"
#include "kernel/native/registers.h"
#include "soc/storage.h"

RegisterWindow kpqGpu;
GpuSharedTable* kpqSharedTable;
GpuStateArea* kpqStateArea;
GpuConfiguration kpqConfiguration;
GpuSettings kpqSettings;
volatile u32 kpqRecoveryFlag;

namespace {
u64 busy[kDataMasterCount];
}  // namespace
void kpqCollectCounters(u32, u32) {}
u64 consume_busy_time(u32 data_master) { return busy[data_master]; }

namespace {
constexpr u32 kShares = 0x10918;

struct Arbitration : testing::Test {
  Arbitration() {
    kpqGpu = {window_.base, window_.size, true};
    kpqSharedTable = &table_;
  }

  // Returns the shares of vertex, pixel and compute work.
  std::array<u64, 3> shares() const {
    const u64 word = gpu_.get(kShares, 8);
    return {word >> 10 & 31, word >> 5 & 31, word & 31};
  }

  soc::RegisterStorage gpu_;
  NativeRegisterWindow window_{0x2'0400'0000, 0x2'0000, gpu_};
  GpuSharedTable table_{};
};

TEST_F(Arbitration, DividesTheGpuAmongTheMostUrgentWork) {
  constexpr u64 kLevel0 = 1, kLevel2 = u64{3} << 32;
  const struct {
    u64 in_flight[3];
    std::array<u64, 3> shares;
  } cases[] = {
      {{kLevel0, kLevel0, kLevel0}, {5, 6, 5}},
      {{kLevel0, 0, kLevel0}, {8, 0, 8}},
      {{0, 0, kLevel2}, {0, 0, 16}},
      {{kLevel2, kLevel0 | kLevel2, kLevel2}, {0, 16, 0}},
  };
  for (const auto& [in_flight, expected] : cases) {
    kpqArbiterWeights(in_flight[0], in_flight[1], in_flight[2]);
    EXPECT_EQ(shares(), expected);
  }
}

TEST_F(Arbitration, GivesSmallerSharesAfterMoreUse) {
  for (auto& counts : table_.scheduler.counts) counts.in_flight[0] = 1;
  // Work of priority level 0 is in flight, so the use below is counted for this level.
  kpqArbiterWeights(1, 1, 1);
  busy[kVertex] = 3 * 100;
  busy[kPixel] = 5 * 300;
  kpqArbiterSample(0);  // scores: 255 for compute, 155 for vertex, 0 for pixel
  EXPECT_EQ(shares(), (std::array<u64, 3>{6, 1, 9}));
}

TEST_F(Arbitration, CountsShortGpuUseWithoutRoundingErrors) {
  const u64 before = total_usage(kPixel);
  busy[kPixel] = 1;
  for (u32 i = 0; i < 5 * 100; ++i) kpqArbiterSample(1);
  EXPECT_EQ(total_usage(kPixel), before + 100);
}
}  // namespace
