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

bool is_in_range(const QuickContactCheckLight& light) {
  const ContactLimits::Range& range = kContactLimits.range;
  return light.lit_minus_dark() >= range.min && light.lit_minus_dark() - range.min <= range.span;
}
}  // namespace

void QuickContactCheck::begin() {
  is_tuning_requested = has_tuned_ = false;
  differences_ = {};
  averages_ = {};
  restart();
}

void QuickContactCheck::restart() {
  settling_frames_ = kSettlingFrames;
  is_first_check_ = true;
  clear_previous_light();
}

void QuickContactCheck::clear_previous_light() {
  frames_out_of_range_ = 0;
  difference_count_ = average_count_ = reference_ = 0;
  low_averages_ = 0;
}

u8 QuickContactCheck::step(const QuickContactCheckLight& light, bool is_moving, u8 ratio) {
  reason_ = kNoReason;
  has_reportable_record_ = false;
  if (std::exchange(is_tuning_requested, false)) {
    tune_();
    restart();
    has_reportable_record_ = true;
    return reason_;
  }
  if (is_moving) settling_frames_ = 0;
  // If gain control has adjusted the LED, the light cannot be compared with its previous level.
  if (std::exchange(drive_, light.drive) != light.drive) clear_previous_light();
  switch (light.state) {
    case QuickContactCheckLight::kNone: restart(); [[fallthrough]];
    case QuickContactCheckLight::kUnusable:
      has_reportable_record_ = true;
      settling_frames_ = kSettlingFrames;
      break;
    case QuickContactCheckLight::kUsable:
      if (settling_frames_)
        has_reportable_record_ = --settling_frames_ == 0;
      else
        reason_ = check_light(light, ratio);
      break;
  }
  return reason_;
}

// Checks the light and returns a Reason. If the light was out of range for `kTimeout` frames, the check restarts. At
// the first, third, fifth ... of these restarts, gain control also tunes the light.
u8 QuickContactCheck::check_light(const QuickContactCheckLight& light, u8 ratio) {
  constexpr u32 kMinAtOnce = 3706;
  constexpr u16 kTimeout = 80;
  has_reportable_record_ = true;
  const u32 least = u32{light.drive.current} * light.drive.gain * kMinAtOnce;
  if (is_first_check_ && light.lit_minus_dark() < least) return kSaturatedAtStart;
  is_first_check_ = false;
  if (light.is_flagged) return kNoReason;
  frames_out_of_range_ = is_in_range(light) ? u16{0} : static_cast<u16>(frames_out_of_range_ + 1);
  if (frames_out_of_range_ < kTimeout || tunes_on_request_only)
    return add_light_difference(light.lit_minus_dark(), ratio);
  has_reportable_record_ = false;
  has_tuned_ = !has_tuned_;
  if (has_tuned_) tune_();
  restart();
  return kNoReason;
}

u8 QuickContactCheck::add_light_difference(u32 difference, u8 ratio) {
  if (!reference_) reference_ = difference;
  constexpr u32 kDifferences = std::tuple_size_v<decltype(differences_)>;
  const bool is_full = push(differences_, difference_count_, difference) == kDifferences;
  const u32 sum = std::accumulate(differences_.begin(), differences_.end(), 0u);
  const u32 average = is_full ? sum / kDifferences : difference;
  if (push(averages_, average_count_, average) == averages_.size())
    reference_ = static_cast<u32>((averages_.front() + 15ull * reference_ + 8) / 16);
  const bool is_low = average < (u64{reference_} * ratio + 128) / 256;
  low_averages_ = is_low ? static_cast<u8>(low_averages_ + 1) : u8{0};
  return low_averages_ >= 2 ? kLowLight : kNoReason;
}

QuickContactCheck::Record QuickContactCheck::record(u64 time, const QuickContactCheckLight& light,
                                                    bool is_moving, u8 ratio) const {
  const u8 state = light.state == QuickContactCheckLight::kUsable ? 0x81 : 0x83;
  Record record{.kind = static_cast<u8>(state + 4 * is_moving + 8 * (settling_frames_ != 0)),
                .reason = static_cast<u8>(reason_ == kLowLight ? 4 : reason_ == kSaturatedAtStart),
                .ratio = ratio,
                .time = time,
                .reference = reference_,
                .low_averages = low_averages_,
                .frames_out_of_range = frames_out_of_range_};
  std::memcpy(record.differences, differences_.data(), sizeof differences_);
  std::memcpy(record.averages, averages_.data(), sizeof averages_);
  return record;
}
