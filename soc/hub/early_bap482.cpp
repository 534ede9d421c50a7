#include "soc/hub/early_bap482.h"

#include <cmath>

#include "hub/sensors/pressure/early_bap482/registers.h"

namespace soc {
using namespace early_bap482;
namespace {
constexpr Time kMinSamplePeriod = 40 * kMillisecond;
constexpr u32 kMinSamplePeriodCode = 3, kPeriodCodeCount = 32;
}  // namespace

EarlyBap482::EarlyBap482(ChipInterface& chip, const Wrist& wrist)
    : ChipWithFifo(chip, {}, kSampleSize), wrist_(wrist) {
  reset();
}

void EarlyBap482::reset() {
  registers_.fill(0);
  registers_[kDeviceId] = kEarlyBap482ChipIds[0];
  set_watermark(0);
  set_sample_period(0);
  flush();
}

u32 EarlyBap482::read_register(u32 number) {
  const bool is_sample = number >= kSample && number < kSample + kSampleSize;
  return is_sample ? pop_value() : registers_[number % registers_.size()];
}

void EarlyBap482::write_register(u32 number, u32 value) {
  if (number == kDeviceId) return;
  registers_[number % registers_.size()] = static_cast<u8>(value);
  if (number != kMeasurement) return;
  const u32 code = registers_[kFilter] % kPeriodCodeCount;
  const bool runs = value & kRunningMask && code >= kMinSamplePeriodCode;
  set_watermark(registers_[kInterrupt] ? kSampleSize : 0);
  set_sample_period(runs ? kMinSamplePeriod << (code - kMinSamplePeriodCode) : 0);
}

// The pin stays high until the sample is read; until then, further samples are lost.
std::vector<u32> EarlyBap482::measure(Time now) {
  const u32 pressure =
      static_cast<u32>(std::lround(wrist_.readings_at(static_cast<double>(now) / kSecond).pressure * 64));
  const u32 counts = static_cast<u32>(std::lround(temperature * 256));
  return {pressure & 0xFF,
          pressure >> 8 & 0xFF,
          pressure >> 16,
          counts & 0xFF,
          counts >> 8 & 0xFF,
          0,
          0,
          0,
          0,
          early_bap482::kNewSampleBit};
}

}  // namespace soc
