#include "gpu/counters/power_samples.h"

#include <algorithm>

#include "gpu/memory/init_data.h"
#include "gpu/performance/registers.h"
#include "gpu/reports/log.h"

namespace {
using Period = WordRegister<0x4300>;  // in ticks
using First = WordRegister<0x4310>;
using Enable = WordRegister<0x4324>;
using Control = WordRegister<0x4328>;
// The periods are in microseconds; kTicks is the number of ticks per microsecond.
constexpr u32 kMax = 0xFFFF, kDefault = 125, kTicks = 24;

u32 period() {
  const u32 requested = kpqStateArea->settings.power_sample_period;
  return requested ? requested : kDefault;
}
}  // namespace

void begin_power_samples() {
  const RegisterWindow controller = power_controller();
  if (!controller.rdi_mapped) return;
  write(controller, Enable{1});
  write(controller, Period{static_cast<u32>(std::min<u64>(u64{period()} * kTicks, kMax))});
  write(controller, First{0});
  write(controller, Control{3});
}

void end_power_samples() {
  using Finish = WordRegister<0x10D00>;
  constexpr u64 kPeriods = 65, kShortest = 1000;
  const RegisterWindow controller = power_controller();
  if (!controller.rdi_mapped) return;
  write(kpqGpu, Finish{1});
  write(controller, Control{0});
  const u64 timeout = std::max(kPeriods * std::min(period(), kMax), kShortest);
  if (!poll([] { return !(read<Finish>(kpqGpu).word & 1); }, timeout) && !kpqRecoveryFlag)
    kpqLog("ERROR: CPMS poll timeout.");
  write(controller, Control{0});
  write(controller, Enable{0});
}
