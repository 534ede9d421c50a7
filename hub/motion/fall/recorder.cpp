#include "hub/motion/fall/recorder.h"

#include "common/durations.h"

void FallRecorder::start() {
  if (!accelerations_left_ && !turns_left_) send(ShortReport{ShortReport::kRecordingBegins});
  fast_left_ = kFast;
}

void FallRecorder::start_whole(u32 accelerations, u32 attitudes, bool has_detector) {
  constexpr u32 kMinuteOfAcceleration = 6'000, kMinuteOfTurns = 12'000, kAttitudesAfter = 60;
  start();
  end_ = host_.now() + kMinute;
  accelerations_left_ = accelerations + kMinuteOfAcceleration;
  turns_left_ = has_detector ? kMinuteOfTurns : 0;
  attitudes_left_ = has_detector ? attitudes + kAttitudesAfter : 0;
}

void FallRecorder::stop() {
  if (end_) finish();
  fast_left_ = 0;
}

void FallRecorder::finish() {
  end_ = 0;
  fast_left_ = accelerations_left_ = turns_left_ = attitudes_left_ = 0;
  accelerations_.reset();
  send(ShortReport{ShortReport::kRecordingEnds, 2});
}

void FallRecorder::add_fast(const FastSamples& samples, const BatchTimes& times) {
  if (fast_left_ && samples.is_full() && times.count() >= 2) {
    FastRecording recording{.time = times.at(1), .interval = static_cast<u32>(times.at(1) - times.at(0))};
    for (u32 i = 0; i < FastRecording::kSamples; ++i) recording.samples[i] = reported(samples.at(i));
    send(recording);
    fast_left_ -= FastRecording::kSamples;
  }
  if (end_ && host_.now() > end_) finish();
}

void FallRecorder::add(const AccelerometerEntry& entry) {
  if (!accelerations_left_) return;
  const bool is_last = !--accelerations_left_;
  if (accelerations_.add(entry.time, recorded_acceleration(entry.acceleration)) || is_last)
    accelerations_.close(entry.time, [this](const RecordingReport& piece) { send(piece); });
}

void FallRecorder::add(const QVRQuaternion& attitude, u64 time) {
  if (!attitudes_left_) return;
  --attitudes_left_;
  send(AttitudeRecording{.attitude = {attitude.x, attitude.y, attitude.z, attitude.w}, .time = time});
}

void FallRecorder::add(const GyroscopeEntry& entry) {
  if (turns_left_ && turns_.is_full()) {
    --turns_left_;
    send(TurnRecording{.rate = reported(turns_.at(0).rate), .time = turns_.at(0).time});
  }
  turns_.push(entry);
}

// Stores the pressure samples of the last twenty seconds. While an impact is being recorded, sends them and all new
// samples.
void FallRecorder::add(const PressureEntry& entry) {
  constexpr u64 kHeld = 20 * kSecond, kMaxGapTime = 6'553'500;
  const auto oldest = [this] {
    return newest_pressure_ - (static_cast<u32>(newest_pressure_) - pressures_.at(0).time);
  };
  while (pressures_.count() && (accelerations_left_ || newest_pressure_ - oldest() >= kHeld)) {
    if (accelerations_left_)
      send(PressureRecording{.pressure = pressures_.at(0).pressure,
                             .temperature = entry.temperature,
                             .time = oldest(),
                             .newest = newest_pressure_});
    pressures_.drop_oldest();
  }
  if (entry.time <= newest_pressure_ || entry.time - newest_pressure_ > kMaxGapTime) pressures_.clear();
  newest_pressure_ = entry.time;
  pressures_.push({entry.pressure, static_cast<u32>(entry.time)});
}
