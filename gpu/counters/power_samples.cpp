#include "gpu/counters/power_samples.h"

#include <algorithm>

#include "gpu/memory/init_data.h"
#include "gpu/performance/registers.h"
#include "gpu/reports/log.h"

namespace {
using SamplePeriodTicks = WordRegister<0x4300>;
using FirstSample = WordRegister<0x4310>;
using SamplingEnable = WordRegister<0x4324>;
using Control = WordRegister<0x4328>;
constexpr u32 kTicksPerMicrosecond = 24;

// Returns the host's period, limited to what fits in the register.
u32 sample_period_ticks() {
  constexpr u64 kDefaultMicroseconds = 125, kMaxTicks = 0xFFFF;
  const u64 requested = kpqStateArea->settings.power_sample_period;
  return static_cast<u32>(
      std::min((requested ? requested : kDefaultMicroseconds) * kTicksPerMicrosecond, kMaxTicks));
}
}  // namespace

void start_power_sampling() {
  const RegisterWindow controller = power_controller();
  if (!controller.rdi_mapped) return;
  write(controller, SamplingEnable{1});
  write(controller, SamplePeriodTicks{sample_period_ticks()});
  write(controller, FirstSample{0});
  write(controller, Control{3});
}

void stop_power_sampling() {
  using SamplingFinishRequest = WordRegister<0x10D00>;
  constexpr u64 kPeriods = 65, kMinTimeout = 1000;
  const RegisterWindow controller = power_controller();
  if (!controller.rdi_mapped) return;
  write(kpqGpu, SamplingFinishRequest{1});
  write(controller, Control{0});
  const u64 timeout = std::max(kPeriods * sample_period_ticks() / kTicksPerMicrosecond, kMinTimeout);
  if (!poll([] { return !(read<SamplingFinishRequest>(kpqGpu).word & 1); }, timeout) && !kpqRecoveryFlag)
    kpqLog("ERROR: CPMS poll timeout.");
  disable_power_sampling();
}

void disable_power_sampling() {
  const RegisterWindow controller = power_controller();
  if (!controller.rdi_mapped) return;
  write(controller, Control{0});
  write(controller, SamplingEnable{0});
}
