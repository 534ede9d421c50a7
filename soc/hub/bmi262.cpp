#include "soc/hub/bmi262.h"

namespace soc {
using namespace bmi262;
namespace {
constexpr Time kBaseInterval = 1250 * kMicrosecond;
constexpr u32 kRateCount = 5;

union EntryHeader {
  u32 word = 0;
  Bit32<0> temperature;
  Bit32<1> acceleration;
  Bit32<2> rotation;
  Field32<4, 6> rate;
};
}  // namespace

u32 Bmi262::read_register(u32 number) {
  switch (number) {
    case kManufacturer: return kManufacturerId;
    case kDeviceId: return is_bmi282 ? kBmi282ChipId : kBmi262ChipId;
    case kRevision: return revision;
    case kFifo: return pop_value(kPaddingMarker);
    default: return registers_[number % registers_.size()];
  }
}

void Bmi262::write_register(u32 number, u32 value) {
  registers_[number % registers_.size()] = static_cast<u8>(value);
  if (number == kWatermark) set_watermark_register(value);
  if (number == kPower || number == kDecimation) update_power();
}

void Bmi262::reset() {
  registers_.fill(0);
  set_watermark_register(0);
  update_power();
}

void Bmi262::update_power() {
  const ImuPower power{registers_[kPower]};
  const u32 rate = power.rate < kRateCount ? +power.rate : 0;
  set_power(power, {registers_[kDecimation]}, kBaseInterval << rate);
}

double Bmi262::acceleration_range() const {
  const u32 code = registers_[kAccelerometerRange] & 3;
  const bool is_doubled =
      is_bmi282 || revision == kDoubledRangesInRevision33 || revision == kDoubledRangesInRevision49;
  double widest = revision == kWideRangesInRevision16 ? 26 : 16;
  if (is_doubled) widest = 32;
  return widest / (1u << code);
}

std::vector<u32> Bmi262::measure(Time now) {
  constexpr double kRotationRange = 1998.5;
  const auto [has_acceleration, has_rotation] = next();
  if (!has_acceleration && !has_rotation) return {};
  const Sample sample =
      sample_at(now, acceleration_range(), kRotationRange / (1u << (registers_[kGyroscopeRange] & 3)));
  EntryHeader header;
  header.temperature = !pads_fifo;
  header.acceleration = has_acceleration;
  header.rotation = has_rotation;
  header.rate = ImuPower{registers_[kPower]}.rate;
  std::vector<u32> entry{0, header.word, 0, 0, 0, 0};
  const auto add = [&](s16 value) {
    entry.push_back(static_cast<u8>(value));
    entry.push_back(static_cast<u8>(value >> 8));
  };
  add(sample.temperature);
  for (const auto& axes : {sample.acceleration, sample.rotation})
    for (const s16 value : axes) add(value);
  if (pads_fifo) entry.insert(entry.end(), kFifoEntryBytes, kPaddingMarker);
  return entry;
}

}  // namespace soc
