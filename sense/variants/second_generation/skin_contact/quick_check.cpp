#include "sense/variants/second_generation/skin_contact/quick_check.h"

#include <algorithm>
#include <cstring>
#include <numeric>
#include <utility>

#include "sense/skin_contact/contact/contact_limits.h"

namespace {
template <std::size_t size>
u32 push(std::array<u32, size>& ring, u32& count, u32 value) {
  std::shift_left(ring.begin(), ring.end(), 1);
  ring.back() = value;
  if (count < size) ++count;
  return count;
}

bool is_in_range(const QuickCheckLight& light) {
  const ContactLimits::Range& range = kContactLimits.range;
  return light.difference() >= range.min && light.difference() - range.min <= range.span;
}
}  // namespace

void QuickCheck::begin() {
  is_tuning_requested = has_tuned_ = false;
  differences_ = {};
  averages_ = {};
  restart();
}

void QuickCheck::restart() {
  settling_frames_ = kSettlingFrames;
  is_first_check_ = true;
  discard_light();
}

void QuickCheck::discard_light() {
  frames_out_of_range_ = 0;
  difference_count_ = average_count_ = reference_ = 0;
  low_averages_ = 0;
}

u8 QuickCheck::step(const QuickCheckLight& light, bool is_moving, u8 ratio) {
  reason_ = kNothing;
  has_record_ = false;
  if (std::exchange(is_tuning_requested, false)) {
    tune_();
    restart();
    has_record_ = true;
    return reason_;
  }
  if (is_moving) settling_frames_ = 0;
  // If gain control has adjusted the LED, the light cannot be compared with its previous level.
  if (std::exchange(drive_, light.drive) != light.drive) discard_light();
  switch (light.source) {
    case QuickCheckLight::kNone: restart(); [[fallthrough]];
    case QuickCheckLight::kUnusable:
      has_record_ = true;
      settling_frames_ = kSettlingFrames;
      break;
    case QuickCheckLight::kUsable:
      if (settling_frames_)
        has_record_ = --settling_frames_ == 0;
      else
        reason_ = check_light(light, ratio);
      break;
  }
  return reason_;
}

// Checks the light and returns a Reason. If the light was out of range for `kTimeout` frames, the check restarts. At
// the first, third, fifth ... of these restarts, gain control also tunes the light.
u8 QuickCheck::check_light(const QuickCheckLight& light, u8 ratio) {
  constexpr u32 kMinAtOnce = 3706;
  constexpr u16 kTimeout = 80;
  has_record_ = true;
  const u32 least = u32{light.drive.current} * light.drive.gain * kMinAtOnce;
  if (is_first_check_ && light.difference() < least) return kSaturatedAtOnce;
  is_first_check_ = false;
  if (light.is_flagged) return kNothing;
  frames_out_of_range_ = is_in_range(light) ? u16{0} : static_cast<u16>(frames_out_of_range_ + 1);
  if (frames_out_of_range_ < kTimeout || tunes_on_request_only)
    return add_difference(light.difference(), ratio);
  has_record_ = false;
  has_tuned_ = !has_tuned_;
  if (has_tuned_) tune_();
  restart();
  return kNothing;
}

u8 QuickCheck::add_difference(u32 difference, u8 ratio) {
  if (!reference_) reference_ = difference;
  constexpr u32 kDifferences = std::tuple_size_v<decltype(differences_)>;
  const bool is_full = push(differences_, difference_count_, difference) == kDifferences;
  const u32 sum = std::accumulate(differences_.begin(), differences_.end(), 0u);
  const u32 average = is_full ? sum / kDifferences : difference;
  if (push(averages_, average_count_, average) == averages_.size())
    reference_ = static_cast<u32>((averages_.front() + 15ull * reference_ + 8) / 16);
  const bool is_low = average < (u64{reference_} * ratio + 128) / 256;
  low_averages_ = is_low ? static_cast<u8>(low_averages_ + 1) : u8{0};
  return low_averages_ >= 2 ? kLowLight : kNothing;
}

QuickCheck::Record QuickCheck::record(u64 time, const QuickCheckLight& light, bool is_moving,
                                      u8 ratio) const {
  const u8 source = light.source == QuickCheckLight::kUsable ? 0x81 : 0x83;
  Record record{.kind = static_cast<u8>(source + 4 * is_moving + 8 * (settling_frames_ != 0)),
                .reason = static_cast<u8>(reason_ == kLowLight ? 4 : reason_ == kSaturatedAtOnce),
                .ratio = ratio,
                .time = time,
                .reference = reference_,
                .low_averages = low_averages_,
                .frames_out_of_range = frames_out_of_range_};
  std::memcpy(record.differences, differences_.data(), sizeof differences_);
  std::memcpy(record.averages, averages_.data(), sizeof averages_);
  return record;
}
