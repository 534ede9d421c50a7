#include "soc/hub/magnetometer.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "hub/sensors/compass/registers.h"

namespace soc {
using namespace compass;
namespace {
constexpr u32 kFifoFrameCapacity = 32;
constexpr double kMicroteslaPerCount = 0.075;
constexpr Time kSamplePeriods[] = {5 * kMillisecond, 10 * kMillisecond, 20 * kMillisecond,
                                   100 * kMillisecond};
constexpr Time kCoilTestTime = 100 * kMicrosecond;

s16 counts(double value) { return static_cast<s16>(std::lround(std::clamp(value, -32767.0, 32767.0))); }
}  // namespace

Magnetometer::Magnetometer(ChipInterface& chip, const Wrist& wrist, Kind kind)
    : ChipWithFifo(chip, {}, kFifoFrameCapacity * sizeof(Frame)),
      wrist_(wrist),
      kind_(kind),
      coils_(chip, [this] {
        registers_[kCoilSelfTestResult] = coils_are_sound ? registers_[kCoilControl] >> 5 : 0;
        registers_[kCoilControl] &= 0x1F;
      }) {
  reset();
}

void Magnetometer::reset() {
  registers_.fill(0);
  registers_[kDeviceId] = kind_ == Kind::hscdtd602a ? 0x40 : 0x44;
  registers_[compass::kRevision] = 0x4C;
  coils_.cancel();
  set_sample_period(0);
  set_watermark(0);
  enable_fifo(false);
}

u32 Magnetometer::next_register(u32 number) const { return number == kFifo ? number : number + 1; }

u32 Magnetometer::read_register(u32 number) {
  if (number == kFifo) return pop_value(kEmptyFifoMarker);
  if (number >= kCrossAxisMatrix && number < kCrossAxisMatrix + cross_axis.size())
    return static_cast<u8>(cross_axis[number - kCrossAxisMatrix]);
  return registers_[number % registers_.size()];
}

void Magnetometer::write_register(u32 number, u32 value) {
  if (number <= compass::kRevision) return;
  registers_[number % registers_.size()] = static_cast<u8>(value);
  switch (number) {
    case kCoilControl:
      if (value >> 5) coils_.set(kCoilTestTime);
      return;
    case kFifoControl:
      if (value & kFifoResetBit || !(value & kFifoOnBit)) flush();
      set_watermark((value & kWatermarkMask) * sizeof(Frame));
      return enable_fifo(value & kFifoOnBit && !(value & kFifoResetBit));
    case kControl: {
      const Control control{static_cast<u8>(value)};
      if (control.tests_coils) flush();
      return set_sample_period(control.mode ? kSamplePeriods[control.rate] : 0);
    }
    default: return;
  }
}

Vector Magnetometer::add_cross_axis_errors(Vector field) const {
  constexpr double kStep = 0.0005;
  std::array<double, 6> a{};
  for (u32 i = 0; i < a.size(); ++i) a[i] = cross_axis[i] * kStep;
  return {field.x + a[0] * field.y + a[1] * field.z, a[2] * field.x + field.y + a[3] * field.z,
          a[4] * field.x + a[5] * field.y + field.z};
}

std::vector<u32> Magnetometer::measure(Time now) {
  const bool is_first_kind = kind_ == Kind::hscdtd602a;
  const Vector field =
      add_cross_axis_errors(wrist_.readings_at(static_cast<double>(now) / kSecond).field) + disturbance;
  FrameStatus status;
  status.has_temperature = 1;
  status.has_field = 1;
  status.rate = Control{registers_[kControl]}.rate;
  const Frame frame{.marker = 0,
                    .status = status.word,
                    .unexamined = 0,
                    .ones = kFrameCheckOnes,
                    .pattern = bad_frames ? u16{0x1234} : kFrameCheckPattern,
                    .temperature = counts(is_first_kind ? temperature * 32 : (temperature - 25) * 160),
                    .field = {counts(field.x / kMicroteslaPerCount), counts(field.y / kMicroteslaPerCount),
                              counts(field.z / kMicroteslaPerCount)}};
  if (bad_frames) --bad_frames;
  std::array<u8, sizeof frame> bytes;
  std::memcpy(bytes.data(), &frame, sizeof frame);
  return {bytes.begin(), bytes.end()};
}

}  // namespace soc
