#include "gpu/counters/power_samples.h"

#include <algorithm>

#include "gpu/memory/init_data.h"
#include "gpu/performance/registers.h"
#include "gpu/reports/log.h"

namespace {
using SamplePeriodTicks = WordRegister<0x4300>;  // in ticks
using FirstSample = WordRegister<0x4310>;
using SamplingEnable = WordRegister<0x4324>;
using Control = WordRegister<0x4328>;
// The periods are in microseconds; kTicksPerMicrosecond is the number of ticks per microsecond.
constexpr u32 kMaxPeriodTicks = 0xFFFF, kDefaultPeriodMicroseconds = 125, kTicksPerMicrosecond = 24;

u32 sample_period() {
  const u32 requested = kpqStateArea->settings.power_sample_period;
  return requested ? requested : kDefaultPeriodMicroseconds;
}
}  // namespace

void begin_power_samples() {
  const RegisterWindow controller = power_controller();
  if (!controller.rdi_mapped) return;
  write(controller, SamplingEnable{1});
  write(controller, SamplePeriodTicks{static_cast<u32>(
                        std::min<u64>(u64{sample_period()} * kTicksPerMicrosecond, kMaxPeriodTicks))});
  write(controller, FirstSample{0});
  write(controller, Control{3});
}

void end_power_samples() {
  using SamplingFinishRequest = WordRegister<0x10D00>;
  constexpr u64 kPeriods = 65, kShortest = 1000;
  const RegisterWindow controller = power_controller();
  if (!controller.rdi_mapped) return;
  write(kpqGpu, SamplingFinishRequest{1});
  write(controller, Control{0});
  const u64 timeout = std::max(kPeriods * std::min(sample_period(), kMaxPeriodTicks), kShortest);
  if (!poll([] { return !(read<SamplingFinishRequest>(kpqGpu).word & 1); }, timeout) && !kpqRecoveryFlag)
    kpqLog("ERROR: CPMS poll timeout.");
  write(controller, Control{0});
  write(controller, SamplingEnable{0});
}
