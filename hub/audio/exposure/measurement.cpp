#include "hub/audio/exposure/measurement.h"

#include <algorithm>
#include <utility>

#include "common/reader.h"

IoStatus ExposureMeasurement::configure(const ExposureConfiguration& wanted,
                                        const MicrophoneFacts& microphone) {
  constexpr u32 kLeast = 100;
  const u64 on_time = u64{microphone.delay()} + wanted.duration;
  const bool is_continuous = wanted.duration == wanted.period || on_time == wanted.period;
  if (wanted.period < kLeast || wanted.duration < kLeast || (!is_continuous && on_time > wanted.period))
    return IoStatus::bad_argument;
  switch (microphone.rate) {
    case 16'000: meter_.set_rate(AWeighting::k16000); break;
    case 48'000: meter_.set_rate(AWeighting::k48000); break;
    default: return IoStatus::bad_argument;
  }
  configuration_ = wanted;
  microphone_ = microphone;
  is_continuous_ = is_continuous;
  levels_.clear();
  begin();
  return IoStatus::ok;
}

void ExposureMeasurement::begin() {
  settling_ = static_cast<u32>(u64{microphone_.rate} * microphone_.settle_time / 1000);
  step_ = settling_ ? 1 / static_cast<float>(settling_) : 0;
  gain_ = 0;
  warming_up_ = microphone_.delay();
}

void ExposureMeasurement::miss() {
  missed += !meter_.count();
  meter_.reset();
  begin();
}

void ExposureMeasurement::reset() {
  last_level = 0;
  last_count = lost = 0;
  was_too_loud_ = has_lost_ = had_many_ = false;
  too_loud_ = many_ = {};
  meter_.reset();
  begin();
}

void ExposureMeasurement::hear(std::span<const std::byte> samples, bool is_disturbed) {
  is_disturbed_ |= is_disturbed;
  for (Reader reader(samples); reader.left() >= sizeof(s16);) {
    const float sample = static_cast<float>(reader.read<s16>()) / 32768;
    if (!settling_) {
      meter_.process(sample);
      continue;
    }
    --settling_;
    meter_.process(sample * gain_, false);
    gain_ += step_;
  }
}

// Not again before the hold-off has passed.
bool ExposureMeasurement::may_tell(HoldOff& hold_off, bool wants, u64 now) const {
  if (hold_off.is_active && (now - hold_off.since) / 1000 >= configuration_.hold_off)
    hold_off.is_active = false;
  if (!wants || hold_off.is_active) return false;
  hold_off = {now, true};
  return true;
}

std::optional<ExposureEvent> ExposureMeasurement::finish(u64 now, u32 elapsed) {
  last_count = meter_.count();
  last_level = meter_.level(microphone_.correction());
  const u64 least = u64{configuration_.duration} * microphone_.rate * 8 / 10'000;
  disturbed += is_disturbed_;
  const bool is_valid = !std::exchange(is_disturbed_, false) && last_count >= least;
  if (!is_valid) last_level = 0;
  meter_.reset(!is_continuous_);

  warming_up_ -= std::min(warming_up_, elapsed);
  const bool is_warm = !warming_up_;
  if (!is_continuous_) begin();
  if (!is_warm) return std::nullopt;
  last_level = played_level.value_or(last_level);
  if (!is_valid) return std::nullopt;

  if (levels_.is_full()) ++lost, has_lost_ = true;
  levels_.push({last_level, now}, true);
  const bool is_too_loud = last_level > configuration_.too_loud, are_many = waiting() > many_levels;
  was_too_loud_ |= is_too_loud;
  had_many_ |= are_many;
  const u32 type = may_tell(too_loud_, is_too_loud && configuration_.tells_too_loud, now) ? 1
                   : may_tell(many_, are_many, now)                                       ? 2
                                                                                          : 0;
  return ExposureEvent{.too_loud = was_too_loud_,
                       .has_lost_levels = has_lost_,
                       .has_many_levels = had_many_,
                       .zero = 0,
                       .type = type,
                       .level = last_level,
                       .waiting = waiting(),
                       .size = sizeof(SoundLevel),
                       .time = now};
}

u32 ExposureMeasurement::read(std::span<SoundLevel> out) {
  const u32 count = std::min<u32>({waiting(), levels_per_read, static_cast<u32>(out.size())});
  for (SoundLevel& level : out.first(count)) level = levels_.take_oldest();
  was_too_loud_ = has_lost_ = had_many_ = false;
  return count;
}
