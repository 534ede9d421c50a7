#include "soc/hub/inertial_chip.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace soc {
namespace {
s16 counts(double value, double range) {
  return static_cast<s16>(std::lround(std::clamp(value / range, -1.0, 1.0) * 32767));
}
std::array<s16, 3> counts(Vector vector, double range) {
  return {counts(vector.x, range), counts(vector.y, range), counts(vector.z, range)};
}
}  // namespace

InertialChip::InertialChip(ChipInterface& chip, const Wrist& wrist, const RegisterLayout& layout,
                           u32 entry_words)
    : ChipWithFifo(chip, layout, kFifoCapacity * entry_words),
      entry_words_(entry_words),
      wrist_(wrist),
      restart_(chip, [] {}) {
  enable_fifo(false);
}

void InertialChip::restart() {
  constexpr Time kRestartTime = 6 * kMillisecond;
  reset();
  restart_.set(kRestartTime);
}

u32 InertialChip::exchange(u32 word, u32 bits) {
  return restart_.is_set() ? ~0u : ChipWithFifo::exchange(word, bits);
}

void InertialChip::set_power(ImuPower power, ImuDecimation decimation, Time period) {
  const auto divisor = [](bool decimated, u32 code) { return decimated ? 2u << code : 1u; };
  acceleration_divisor_ = divisor(power.accelerometer_decimated, decimation.accelerometer);
  rotation_divisor_ = divisor(power.gyroscope_decimated, decimation.gyroscope);
  has_rotation_ = power.gyroscope;
  set_sample_period(power.on || power.gyroscope ? period : 0);
}

void InertialChip::set_watermark_register(u32 value) {
  const bool runs = value & kFifoEnableBit;
  set_watermark(runs ? value % kFifoEnableBit * entry_words_ : 0);
  enable_fifo(runs);
}

InertialChip::NewSamples InertialChip::next() {
  ++periods_;
  return {periods_ % acceleration_divisor_ == 0, has_rotation_ && periods_ % rotation_divisor_ == 0};
}

InertialChip::Sample InertialChip::sample_at(Time now, double acceleration_range,
                                             double rotation_range) const {
  const Wrist::Readings readings = wrist_.readings_at(static_cast<double>(now) / kSecond);
  return {static_cast<s16>(std::lround((temperature - 25) * 512)),
          counts(readings.acceleration, acceleration_range),
          counts(180 / std::numbers::pi * readings.rotation, rotation_range)};
}

}  // namespace soc
