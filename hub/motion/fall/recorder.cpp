#include "hub/motion/fall/recorder.h"

#include "common/durations.h"

void FallRecorder::start() {
  if (!remaining_accelerations_ && !remaining_rotations_) send(ShortReport{ShortReport::kRecordingBegins});
  remaining_fast_ = kFastSampleCount;
}

void FallRecorder::start_full_recording(u32 accelerations, u32 attitudes, bool has_detector) {
  constexpr u32 kMinuteOfAcceleration = 6'000, kMinuteOfTurns = 12'000, kAttitudesAfter = 60;
  start();
  end_ = host_.now() + kMinute;
  remaining_accelerations_ = accelerations + kMinuteOfAcceleration;
  remaining_rotations_ = has_detector ? kMinuteOfTurns : 0;
  remaining_attitudes_ = has_detector ? attitudes + kAttitudesAfter : 0;
}

void FallRecorder::stop() {
  if (end_) finish();
  remaining_fast_ = 0;
}

void FallRecorder::finish() {
  end_ = 0;
  remaining_fast_ = remaining_accelerations_ = remaining_rotations_ = remaining_attitudes_ = 0;
  accelerations_.reset();
  send(ShortReport{ShortReport::kRecordingEnds, 2});
}

void FallRecorder::add_fast_samples(const FastSamples& samples, const BatchTimes& times) {
  if (remaining_fast_ && samples.is_full() && times.count() >= 2) {
    HighRateRecording recording{.time = times.at(1), .interval = static_cast<u32>(times.at(1) - times.at(0))};
    for (u32 i = 0; i < HighRateRecording::kSampleCount; ++i)
      recording.samples[i] = to_packed_vector(samples.at(i));
    send(recording);
    remaining_fast_ -= HighRateRecording::kSampleCount;
  }
  if (end_ && host_.now() > end_) finish();
}

void FallRecorder::add(const AccelerometerSample& entry) {
  if (!remaining_accelerations_) return;
  const bool is_last = !--remaining_accelerations_;
  if (accelerations_.add(entry.time, to_recorded_acceleration(entry.acceleration)) || is_last)
    accelerations_.close(entry.time, [this](const RecordingReport& piece) { send(piece); });
}

void FallRecorder::add(const QVRQuaternion& attitude, u64 time) {
  if (!remaining_attitudes_) return;
  --remaining_attitudes_;
  send(AttitudeRecording{.attitude = {attitude.x, attitude.y, attitude.z, attitude.w}, .time = time});
}

void FallRecorder::add(const GyroscopeSample& entry) {
  if (remaining_rotations_ && rotations_.is_full()) {
    --remaining_rotations_;
    send(RotationRecording{.rate = to_packed_vector(rotations_.at(0).rate), .time = rotations_.at(0).time});
  }
  rotations_.push(entry);
}

// Stores the latest pressure samples, at most those of the last twenty seconds. While an impact is being recorded,
// sends them and all new samples.
void FallRecorder::add(const PressureSample& entry) {
  constexpr u64 kStored = 20 * kSecond, kMaxGapTime = 6'553'500;
  const auto oldest = [this] {
    return newest_pressure_ - (static_cast<u32>(newest_pressure_) - pressures_.at(0).time);
  };
  while (pressures_.count() && (remaining_accelerations_ || newest_pressure_ - oldest() >= kStored)) {
    if (remaining_accelerations_)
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
