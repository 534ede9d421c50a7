#include "gpu/counters/power_samples.h"

#include <gtest/gtest.h>

#include "gpu/hardware/gpu.h"
#include "gpu/memory/init_data.h"
#include "kernel/native/clock.h"
#include "kernel/native/registers.h"
#include "soc/storage.h"

volatile u32 kpqRecoveryFlag;
RegisterWindow kpqGpu;
GpuStateArea* kpqStateArea;
RegisterWindow gpu_register_window(GpuRegisterWindowIndex) { return {0x2'0000'0000, 0x5000, true}; }
void kpqLog(const char*, ...) {}

namespace {
constexpr u32 kTicksPerMillisecond = 24'000;

// The GPU never finishes sampling. Each read of its registers takes a hundredth of a millisecond.
struct HangingGpu : soc::RegisterStorage {
  u64 read(u64 offset, int width) override {
    native_ticks += kTicksPerMillisecond / 100;
    return RegisterStorage::read(offset, width);
  }
};

// All other work waits for this. The power controller's longest period is 2.7 ms, whatever the host requests.
TEST(GpuPowerSamples, EndWithinAFractionOfASecondEvenIfTheGpuHangs) {
  HangingGpu gpu;
  soc::RegisterStorage controller;
  const NativeRegisterWindow gpu_window{0x1'0000'0000, 0x2'0000, gpu},
      controller_window{0x2'0000'0000, 0x5000, controller};
  kpqGpu = {gpu_window.base, gpu_window.size, true};
  GpuStateArea state{};
  kpqStateArea = &state;
  for (const auto& [period, milliseconds] : {std::pair{0, 8}, {10, 1}, {2'000, 130}, {60'000, 177}}) {
    state.settings.power_sample_period = period;  // in microseconds
    const u64 start = native_ticks;
    stop_power_sampling();
    EXPECT_NEAR((native_ticks - start) / kTicksPerMillisecond, milliseconds, 1) << period;
  }
}
}  // namespace
