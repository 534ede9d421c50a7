#include "hub/audio/exposure/measurement.h"

#include <algorithm>
#include <tuple>
#include <utility>

#include "common/bytes.h"
#include "hub/audio/failure.h"

static std::optional<AWeighting::Rate> find_weighting_filter_rate(u32 rate) {
  if (rate == 16'000) return AWeighting::k16kHz;
  if (rate == 48'000) return AWeighting::k48kHz;
  return std::nullopt;
}

IoStatus ExposureMeasurement::configure(const ExposureConfiguration& wanted,
                                        const MicrophoneInfo& microphone) {
  constexpr u32 kMin = 100;
  const auto refuse = [](const char* condition) {
    return log_driver_failure(FailureKind::condition, condition, IoStatus::bad_argument, "_updateConfig");
  };
  if (wanted.period < kMin)
    return refuse("!(inConfig.measurementPeriodms < EnvSenseConfig::EnvSenseGetMinPeriodMs())");
  if (wanted.duration < kMin)
    return refuse("!(inConfig.measurementDurationms < EnvSenseConfig::EnvSenseGetMinDurationMs())");
  const u64 microphone_on_time = u64{microphone.delay()} + wanted.duration;
  const bool is_continuous = wanted.duration == wanted.period || microphone_on_time == wanted.period;
  if (!is_continuous && microphone_on_time > wanted.period)
    return refuse("!(totalInputDelayMS + inConfig.measurementDurationms > inConfig.measurementPeriodms)");
  const auto rate = find_weighting_filter_rate(microphone.rate);
  if (!rate) return refuse("!(VelkoBEVAWeighting::eNumSupportedRates == rateSelector)");

  meter_.set_rate(*rate);
  configuration_ = wanted;
  microphone_ = microphone;
  is_continuous_ = is_continuous;
  levels_.Reset();
  levels_.InitReader(host_);
  begin();
  return IoStatus::ok;
}

void ExposureMeasurement::begin() {
  settling_ = static_cast<u32>(u64{microphone_.rate} * microphone_.settle_time / 1000);
  step_ = settling_ ? 1 / static_cast<float>(settling_) : 0;
  gain_ = 0;
  warming_up_ = microphone_.delay();
  is_disturbed_ = false;
}

void ExposureMeasurement::count_missed_period() {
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

void ExposureMeasurement::add_samples(std::span<const s16> samples, bool is_disturbed) {
  is_disturbed_ |= is_disturbed;
  std::array<double, 64> chunk;
  while (!samples.empty()) {
    const bool counts = !settling_;
    const u64 most = counts ? chunk.size() : std::min<u64>(chunk.size(), settling_);
    const u64 count = std::min(most, samples.size());
    for (u64 i = 0; i < count; ++i) {
      const float loudness = static_cast<float>(samples[i]) / 32768;
      chunk[i] = counts ? loudness : loudness * gain_;
      if (!counts) gain_ += step_;
    }
    meter_.process(std::span(chunk).first(count), counts);
    if (!counts) settling_ -= static_cast<u32>(count);
    samples = samples.subspan(count);
  }
}

// Returns whether an event may be sent. After an event, no other is sent before the hold-off time has passed.
bool ExposureMeasurement::may_send_event(HoldOff& hold_off, bool is_wanted, u64 now) const {
  if (hold_off.is_active && (now - hold_off.since) / 1000 >= configuration_.hold_off)
    hold_off.is_active = false;
  if (!is_wanted || hold_off.is_active) return false;
  hold_off = {now, true};
  return true;
}

std::optional<ExposureEvent> ExposureMeasurement::finish(u64 now, u32 elapsed) {
  const u64 least = u64{configuration_.duration} * microphone_.rate * 8 / 10'000;
  disturbed += is_disturbed_;
  const u64 count = meter_.count();
  last_count = static_cast<u32>(std::min(count, u64{~0u}));
  const bool is_valid = !std::exchange(is_disturbed_, false) && count >= least;
  last_level = is_valid ? meter_.level(microphone_.level_correction()) : 0;
  meter_.reset(!is_continuous_);

  warming_up_ -= std::min(warming_up_, elapsed);
  const bool is_warm = !warming_up_;
  if (!is_continuous_) begin();
  if (!is_warm) return std::nullopt;
  last_level = played_level_.value_or(last_level);
  if (is_valid) store_level({last_level, now});
  const u32 type = evaluate_levels(now);
  if (!is_valid) return std::nullopt;
  return ExposureEvent{.too_loud = was_too_loud_,
                       .has_lost_levels = has_lost_,
                       .has_many_levels = had_many_,
                       .zero = 0,
                       .type = type,
                       .level = last_level,
                       .waiting = unread_level_count(),
                       .size = sizeof(SoundLevel),
                       .time = now};
}

void ExposureMeasurement::store_level(const SoundLevel& level) {
  u32 unread = 0;
  if (levels_.WriteObjects(bytes_of(level)) == HistoryRing::Status::ok &&
      levels_.GetAvailable(host_, unread) == HistoryRing::Status::ok)
    return;
  std::ignore = levels_.RewindReader(host_, levels_.GetStored());
  ++lost;
  has_lost_ = true;
}

u32 ExposureMeasurement::unread_level_count() const {
  u32 unread = 0;
  std::ignore = levels_.GetAvailable(host_, unread);
  return unread / u32{sizeof(SoundLevel)};
}

// Returns the type of the event for the host: 1 if the level is too loud, 2 if many levels are waiting, and 0
// otherwise. Types 1 and 2 start their hold-off time here, even if finish() then sends no event because the level is
// not valid.
u32 ExposureMeasurement::evaluate_levels(u64 now) {
  const bool is_too_loud = last_level > configuration_.too_loud,
             are_many = unread_level_count() > level_batch_size_;
  was_too_loud_ |= is_too_loud;
  had_many_ |= are_many;
  if (may_send_event(too_loud_, is_too_loud && configuration_.reports_too_loud, now)) return 1;
  return may_send_event(many_, are_many, now) ? 2 : 0;
}

void ExposureMeasurement::OverrideSPL(bool on, float level) {
  played_level_ = on ? std::optional(level) : std::nullopt;
}
IoStatus ExposureMeasurement::OverrideThresh(bool on, u32 levels) {
  if (levels > kMaxLevels)
    return log_driver_failure(FailureKind::condition,
                              "!(inOverrideThresh > EnvSenseConfig::EnvSenseGetMaxFrameCount())",
                              IoStatus::bad_argument);
  level_batch_size_ = on ? levels : kDefaultLevelBatchSize;
  return IoStatus::ok;
}

u32 ExposureMeasurement::read(std::span<SoundLevel> out) {
  const u32 count = std::min<u32>({unread_level_count(), levels_per_read, static_cast<u32>(out.size())});
  if (count) std::ignore = levels_.ReadObjects(host_, std::as_writable_bytes(out.first(count)));
  was_too_loud_ = has_lost_ = had_many_ = false;
  return count;
}
