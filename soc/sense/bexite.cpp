#include "soc/sense/bexite.h"

#include <algorithm>
#include <cmath>

#include "sense/variants/second_generation/bexite/sample_word.h"

namespace soc {
namespace {
enum Register : u32 {
  kStartSequence = 0x24,
  kNextStartStep = 0x27,
  kStatus = 0x2C,
  kStart = 0x2D,
  kErrors = 0x2E,
  kExternalSelectors = 0xA6,
  kPeriod = 0xB0,
  kSelectors = 0xB4,
  kRun = 0xBD,
  kGains = 0xD1,
  kStartUpMonitor = 0xF2,
};
constexpr struct {
  u32 settings, levels;  // register numbers
} kSlotGroupRegisters[] = {{0xAF, 0xB7}, {0xCF, 0xBB}};
constexpr u32 kSlotCountMasks[] = {15, 7}, kBothPhotodiodeHalves = 2;
// For both modes of each resource: the register bits with which the chip measures a second time, with its LEDs off.
constexpr struct {
  u32 number, bits;
} kDarkMeasurements[][2] = {{{0xC2, 3 << 8}, {0xC2, 1}}, {{0xC6, 1}, {0xC6, 1 << 8}}};

constexpr u16 kStartSequenceBit = 1 << 3, kNextStartStepBit = 1 << 1, kRunBit = 1 << 15;
constexpr Time kStepTime = 100 * kMicrosecond;
constexpr u32 kPeriodUnitsPerSecond = 32768, kPeriodMask = 0x7FFF, kMinPeriod = 128;
constexpr s64 kMaxSampleValue = 0x7F'FFFF;
constexpr double kFullScaleCounts = 1'500'000;  // counts for the full range of light at gain 1
constexpr double kGainFactors[] = {3, 6, 9, 12, 18, 24, 48, 1};
// The chip can modulate the light of its LEDs. It then measures only this share of the light.
constexpr double kModulatedLightShare = 0.25;
}  // namespace

u32 Bexite::sample_port_number() const { return 0xFD; }
u32 Bexite::status_register_number() const { return kStatus; }
FrontEndChip::Registers Bexite::reset_values() { return {{kStatus, kBexiteReady}}; }

void Bexite::complete_start_step(u16 step) {
  registers_[kStart] |= step;
  signal_firmware_after(kStepTime);
}

void Bexite::write(u16& stored, u32 number, u16 value) {
  if (number >= kStatus && number <= kErrors) {  // writing 1 clears a bit
    stored = static_cast<u16>(stored & ~value);
    return;
  }
  const u32 changed = stored ^ value;
  stored = value;
  if (number == kStartSequence && changed & value & kStartSequenceBit) complete_start_step(1 << 2);
  // The firmware clears kStartSequenceBit when it has completed the chip's set-up. From then on, the monitor register
  // has its final value.
  if (number == kStartSequence && changed & ~value & kStartSequenceBit)
    registers_[kStartUpMonitor] = 100 << 4;
  if (number == kNextStartStep && changed & kNextStartStepBit && get(0, kStartSequence) & kStartSequenceBit)
    complete_start_step(value & kNextStartStepBit ? 1 << 3 : 1 << 4);
}

bool Bexite::is_register_latched_per_frame(u32 number) const { return number > kErrors; }
bool Bexite::is_run_requested() const { return get(0, kRun) & kRunBit; }

// Returns the time between two successive measurements. Each of the chip's two resources has its own period, and the
// first resource's period is the shorter one. So the second period only applies if the first resource is off.
Time Bexite::period() const {
  const bool is_first_idle = !(get(0, kSlotGroupRegisters[0].settings) & kSlotCountMasks[0]);
  const u32 period = get(0, kPeriod + is_first_idle) & kPeriodMask;
  return kSecond * std::max(period, kMinPeriod) / kPeriodUnitsPerSecond;
}
bool Bexite::is_measured_now(u32 resource) const {
  const u32 first = get(0, kPeriod) & kPeriodMask, second = get(0, kPeriod + 1) & kPeriodMask;
  const bool is_alone = !(get(0, kSlotGroupRegisters[0].settings) & kSlotCountMasks[0]) || !first;
  return !resource || is_alone || frames_ % std::max(second / first, 1u) == 0;
}

void Bexite::on_frame_measured() { ++frames_; }

// Measures with the chip's LEDs on and usually also with its LEDs off, for each half of the photodiodes. Modulated light
// does not need the second measurement.
void Bexite::measure_slot(u32 resource, u32 slot, u32 channel, std::vector<u64>& samples) {
  const u32 settings = get(0, kSlotGroupRegisters[resource].settings);
  const u32 halves = (settings >> 12 & 3) == kBothPhotodiodeHalves ? 2 : 1;
  const bool is_modulated = resource && !(settings >> 8 & 1);
  const u32 level = get(0, kSlotGroupRegisters[resource].levels + slot / 2) >> 8 * (slot % 2) & 0xFF,
            selector = get(0, kSelectors + slot / 5) >> 3 * (slot % 5) & 7;
  const bool is_external = !resource && get(0, kExternalSelectors) >> selector / 2 & 1;
  const bool is_infrared = resource == 1;
  const auto [number, bits] = kDarkMeasurements[resource][settings >> 8 & 1];
  const u32 count = get(0, number) & bits ? 2 : 1;
  for (u32 half = 0; half < halves; ++half) {
    // Each half consists of two photodiodes, which receive the same daylight.
    Light light = this->light(level / 255.0, 2 * half, is_infrared);
    light.lit = (light.lit + this->light(level / 255.0, 2 * half + 1, is_infrared).lit) / 2;
    const double gain = kGainFactors[get(0, kGains + channel / 2) >> (8 * (channel % 2) + 4 * half) & 7];
    const double shares[] = {is_modulated ? kModulatedLightShare * (light.lit - light.dark) : light.lit,
                             light.dark};
    for (u32 i = 0; i < count; ++i) {
      const s64 value = std::llround(shares[i] * kFullScaleCounts * gain);
      BexiteSampleWord word;
      word.value = static_cast<u64>(std::min(value, kMaxSampleValue));
      word.resource = resource;
      word.slot = slot;
      word.half = half;
      word.is_second = i;
      word.level = level;
      word.is_clipped = value > kMaxSampleValue;
      word.has_selector_error = value > kMaxSampleValue && is_external;
      samples.push_back(word.word);
    }
  }
}

std::vector<u16> Bexite::measure(bool is_configured) {
  if (is_configured) frames_ = 0;
  std::vector<u64> samples;
  u32 channel = 0;
  for (u32 resource = 0; resource < kBexiteResourceCount; ++resource) {
    const u32 slots = get(0, kSlotGroupRegisters[resource].settings) & kSlotCountMasks[resource];
    for (u32 slot = 0; slot < slots; ++slot, ++channel)
      if (is_measured_now(resource)) measure_slot(resource, slot, channel, samples);
  }
  samples.resize(kBexiteSampleCount);
  BexiteSampleWord first{samples[0]};
  first.is_configured = is_configured;
  samples[0] = first.word;
  return words_of(std::as_bytes(std::span(samples)));
}

}  // namespace soc
