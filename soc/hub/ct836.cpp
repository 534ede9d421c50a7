#include "soc/hub/ct836.h"

#include <algorithm>
#include <cmath>

#include "hub/sensors/light/ct836_registers.h"

namespace soc {
using namespace ct836;
namespace {
constexpr Time kCycleTime = 2780 * kMicrosecond;
constexpr u32 kGainSwitchedFlag = 0x8000, kLowestGain = 3;
}  // namespace

Ct836::Ct836(ChipInterface& chip) : ChipWithFifo(chip, {}, kSampleSize) {
  set_watermark(kSampleSize);
  reset();
}

void Ct836::reset() {
  registers_.fill(0);
  registers_[kDeviceId] = kCt836ChipId;
  set_sample_period(0);
  flush();
}

LightCalibration Ct836::calibration() const {
  LightCalibration found;
  constexpr u32 kReferenceCycles = 15;
  const float lux_of_count =
      static_cast<float>(1 / (kCountsPerLux * kReferenceCycles * kGainFactors[found.reference_gain]));
  found.coefficients = {lux_of_count, lux_of_count};
  found.gains = {kGainFactors, kGainFactors};
  return found;
}

u32 Ct836::read_register(u32 number) {
  const bool is_sample = number >= kSample && number < kSample + kSampleSize;
  return is_sample ? pop_value() : registers_[number % registers_.size()];
}

void Ct836::write_register(u32 number, u32 value) {
  if (number == kDeviceId || number >= registers_.size()) return;
  registers_[number] = static_cast<u8>(value);
  if (number == kGain && value & kRestoreSelectedGainBit) has_switched_gain_ = false;
  if (number == kControl || number == kMeasurementPeriod)
    set_sample_period(
        registers_[kControl] & kMeasuringBit ? kCycleTime * (256 - registers_[kMeasurementPeriod]) : 0);
}

// Measures the light. When the light is too bright for the gain, the chip switches to the lowest gain and stays there
// until the driver resets this. Switching shortens the measurement by a few cycles.
// The pin stays high until the sample is read; until then, further samples are lost.
std::vector<u32> Ct836::measure(Time) {
  const auto count = [this](u32 cycles, u32 gain) {
    const double each = kCountsPerLux * cycles * kGainFactors[gain];
    const u32 most = std::min(1024 * cycles, 0x7FFFu);
    return std::array{std::min(static_cast<u32>(std::lround((lux + infrared) * each)), most),
                      std::min(static_cast<u32>(std::lround(infrared * each)), most)};
  };
  const u32 cycles = 256u - registers_[kMeasurementPeriod], gain = registers_[kGain];
  auto channels = count(cycles, gain & 3);
  const u32 lost = (gain & 7) + 2;
  has_switched_gain_ |= channels[0] >= std::min(1024 * cycles, 0x7FFFu);
  if (has_switched_gain_ && cycles > lost) {
    channels = count(cycles - lost, kLowestGain);
    channels[0] |= kGainSwitchedFlag;
  }
  return {1, channels[0] & 0xFF, channels[0] >> 8, channels[1] & 0xFF, channels[1] >> 8};
}

}  // namespace soc
