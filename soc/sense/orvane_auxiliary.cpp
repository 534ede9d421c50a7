#include "soc/sense/orvane_auxiliary.h"

#include <algorithm>

#include "common/bytes.h"
#include "sense/variants/first_generation/orvane_aux/frame.h"

namespace soc {
namespace {
constexpr u32 kStatusRegister = 0x00, kSecondStatusRegister = 0x01, kPeriodRegister = 0x12,
              kRemainingSamplesPortNumber = 0xF1;
constexpr double kFullScaleCounts = 1 << 22;
constexpr u64 kFifoLevelMask = 0xFF'FFFF;

// Returns a sample, which contains the measurements with the chip's LEDs on and off.
u64 sample_word(double lit, double dark) {
  const auto counts = [](double share) {
    return static_cast<u64>(share * kFullScaleCounts) & kFifoLevelMask;
  };
  return counts(lit) | counts(dark) << 24;
}
}  // namespace

FrontEndChip::Registers OrvaneAuxiliary::reset_values() {
  measured_mode_ = kAuxStopped;
  is_last_ = false;
  AuxStatus status;
  status.started = status.can_start = 1;
  return {{kStatusRegister, static_cast<u16>(status.word)}};
}

void OrvaneAuxiliary::write(u16& stored, u32 number, u16 value) {
  // Writing 1 clears a status bit.
  stored = number <= kSecondStatusRegister ? static_cast<u16>(stored & ~value) : value;
}

bool OrvaneAuxiliary::is_register_latched_per_frame(u32 number) const {
  return number > kSecondStatusRegister;
}
bool OrvaneAuxiliary::is_run_requested() const { return mode() != kAuxStopped; }

Time OrvaneAuxiliary::period() const {
  constexpr u32 kUnits = 32768;     // in a second
  constexpr u32 kMinPeriod = 0x51;  // the time that the fastest measurement takes
  const bool is_single = measured_mode_ == kAuxSingleMeasurement || mode() == kAuxSingleMeasurement;
  return is_single ? kSecond * std::max<u32>(get(0, kPeriodRegister), kMinPeriod) / kUnits : kSecond / 32;
}

void OrvaneAuxiliary::on_frame_measured() {
  AuxStatus status{registers_[kStatusRegister]};
  const u32 mode = this->mode();
  is_last_ = mode == kAuxStopped;
  if (mode == kAuxStreaming) {
    status.begins_stream = measured_mode_ != kAuxStreaming;
    status.is_streaming = 1;
  }
  status.is_single = mode == kAuxSingleMeasurement;
  if (!is_last_) measured_mode_ = mode;
  registers_[kStatusRegister] = static_cast<u16>(status.word);
}

std::vector<u16> OrvaneAuxiliary::measure(bool) {
  const Light light = this->light(1);
  measured_value_ = sample_word(light.lit, light.dark);
  AuxSample samples[kAuxSampleCount] = {};
  if (measured_mode_ != kAuxStreaming) return words_of(bytes_of(samples));
  const bool is_empty = empty_frames && empty_frames--;
  for (AuxSample& sample : samples) {
    AuxTag tag;
    tag.is_valid = !is_empty;
    tag.is_last = is_last_ && &sample == &samples[kAuxSampleCount - 1];
    sample.value = measured_value_;
    sample.set_tag(tag);
  }
  if (is_last_) measured_mode_ = kAuxStopped;
  return words_of(bytes_of(samples));
}

std::vector<u16> OrvaneAuxiliary::port(u32 number) const {
  if (number != kRemainingSamplesPortNumber) return FrontEndChip::port(number);
  AuxSingleSampleTag tag;
  tag.is_valid = measured_mode_ == kAuxSingleMeasurement && !empty_frames;
  tag.is_last = is_last_;
  return words_of(bytes_of(AuxSingleSample{measured_value_, tag.word}));
}

}  // namespace soc
