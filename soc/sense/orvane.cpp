#include "soc/sense/orvane.h"

#include <algorithm>
#include <numbers>

#include "common/bytes.h"
#include "sense/variants/first_generation/orvane/frame.h"

namespace soc {
namespace {
enum Register : u32 {
  kStatus = 0x00,
  kRun = 0x10,
  kSequenceLength = 0x11,
  kPeriod = 0x12,
  kFrameCounterRegister = 0x13,
  kStartControl = 0x2E,
  kIndirectData = 0x31,
  kIndirectResult = 0x32,
  kTemperature = 0x48,
  kMonitor = 0x49,
  kSecondMonitor = 0x4A,
  kSlotPatterns = 0x50,
  kSlotPatternLength = 0x58,
  kPatternSlots = 0xA0,
  kRevision = 0xE9,
  kSlotLedCurrent = 1,  // registers of each slot on page 1
  kSlotModulation = 2,
  kSlotPhotodiodes = 4,
};
constexpr u32 kRegistersPerSlot = 12, kSubMeasurementCount = 4, kNoPhotodiode = 15;
constexpr u16 kIndirectAccessDone = 4, kHealthyMonitorValue = 1, kRoomTemperatureValue = 1850;
constexpr u64 kPeriodUnit = 32768;  // number of units in a second
constexpr s32 kMaxSampleValue = 0x7F'FFFF;
constexpr double kFullScaleCounts = 1'500'000;  // counts for the full range of light at gain 1
constexpr double kGainFactors[] = {3, 6, 9, 12, 18, 24, 48, 1};
// The chip can modulate the light of an LED. It then measures only this share of the light, but no daylight.
constexpr double kModulatedLightShare = 2 / std::numbers::pi;

u64 counts(double share, double gain) {
  return static_cast<u64>(std::min<s64>(std::llround(share * kFullScaleCounts * gain), kMaxSampleValue));
}
}  // namespace

FrontEndChip::Registers OrvanePrimary::reset_values() {
  return {{kRevision, revision},
          {kTemperature, kRoomTemperatureValue},
          {kMonitor, kHealthyMonitorValue},
          {kSecondMonitor, kHealthyMonitorValue},
          {kStatus, kOrvaneStarted}};
}

void OrvanePrimary::write(u16& stored, u32 number, u16 value) {
  if (number <= kStatus + 1) {  // writing 1 clears a bit
    stored = static_cast<u16>(stored & ~value);
    return;
  }
  if (number == kFrameCounterRegister || (number >= kTemperature && number <= kSecondMonitor)) return;
  stored = number == kIndirectResult ? u16{0} : value;
  if (number == kIndirectData) registers_[kIndirectResult] = kIndirectAccessDone;
}

bool OrvanePrimary::is_register_latched_per_frame(u32 number) const {
  return number > kStatus + 1 && number != kFrameCounterRegister &&
         (number < kStartControl || number > kIndirectResult);
}

bool OrvanePrimary::is_run_requested() const { return get(0, kRun) & 1; }
Time OrvanePrimary::period() const { return kSecond * (get(0, kPeriod) + u64{1}) / kPeriodUnit; }

void OrvanePrimary::on_frame_measured() {
  ++registers_[kFrameCounterRegister];
  position_ = (position_ + 1) % ((get(0, kSequenceLength) & 31) + 1);
}

std::vector<u16> OrvanePrimary::measure(bool is_configured) {
  if (is_configured) position_ = 0;
  OrvaneSample samples[kOrvaneSampleCount] = {};
  const u32 pattern = get(0, kSlotPatterns + position_ / 4) >> 4 * (position_ % 4) & 7;
  const u32 entries = (get(0, kSlotPatternLength + 8 * pattern) & 15) + 1;
  const bool is_empty = empty_frames && empty_frames--, is_misplaced = misplaced_frames && misplaced_frames--;
  u32 count = 0;
  for (u32 entry = 0; entry < entries; ++entry) {
    const u32 slot = get(0, kPatternSlots + 4 * pattern + entry / 4) >> 4 * (entry % 4) & 15;
    const bool is_driven = get(1, kRegistersPerSlot * slot) & 15,
               is_modulated = get(1, kRegistersPerSlot * slot + kSlotModulation) & 1;
    const double sent = is_driven ? (get(1, kRegistersPerSlot * slot + kSlotLedCurrent) & 0xFF) / 255.0 : 0;
    for (u32 sub = 0; sub < kSubMeasurementCount && count < kOrvaneSampleCount; ++sub) {
      const u32 setting = get(1, kRegistersPerSlot * slot + kSlotPhotodiodes + sub / 2) >> 8 * (sub % 2);
      if ((setting >> 4 & 15) == kNoPhotodiode) continue;
      Light light = this->light(sent, sub);
      if (is_modulated) light = {.dark = 0, .lit = kModulatedLightShare * (light.lit - light.dark)};
      const double gain = kGainFactors[setting & 7];
      const u64 dark = counts(light.dark, gain), lit = counts(light.lit, gain);
      OrvaneTag tag;
      tag.position = position_;
      tag.sub = sub;
      tag.entry = is_misplaced && !count ? entry + 1 : entry;
      tag.valid = !is_empty;
      tag.saturated = lit == kMaxSampleValue;
      samples[count++] = {dark << 16 | lit << 40, tag.word};
    }
  }
  OrvaneTag first{samples[0].tag};
  first.position = position_;
  first.configured = is_configured;
  samples[0].tag = first.word;
  return words_of(bytes_of(samples));
}

}  // namespace soc
