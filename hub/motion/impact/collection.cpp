#include "hub/motion/impact/collection.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "hub/motion/core/log.h"

void ImpactCollection::command(const ImpactCommand& command, u64 now) {
  QVR_LOG("[Tessel] onCommand = %d", command.kind);
  switch (command.kind) {
    case ImpactCommand::kReset: reset(now); break;
    case ImpactCommand::kReportState:
      QVR_LOG("[Tessel]::doCommandSendState");
      send_event(TesselRecord::kState, now, false);
      break;
    case ImpactCommand::kEnable: enable(now); break;
    case ImpactCommand::kConfigure: configure(command.as<ImpactCounts>()); break;
    case ImpactCommand::kArm: arm(now); break;
    default: break;  // the trigger handles all other commands
  }
}

void ImpactCollection::changeState(State state, u64 now) {
  QVR_LOG("[Tessel] changeState from %d to %d", state_, state);
  state_ = state;
  send_event(TesselRecord::kState, now, false);
}

void ImpactCollection::send_event(TesselRecord::Stream stream, u64 now, bool wakes_host) {
  TesselRecord record{.stream = stream, .state = state_};
  if (stream == TesselRecord::kFinished) std::memcpy(record.data, &now, sizeof now);
  listener_.send(record, now, wakes_host);
}

void ImpactCollection::stop() {
  is_sending_ = false;
  listener_.enable_sample_streams(false);
}

void ImpactCollection::reset(u64 now) {
  QVR_LOG("[Tessel]::doCommandReset");
  changeState(kIdle, now);
  stop();
  restarts_ = true;
  QVR_LOG("[Tessel] resetting collection counters");
  remaining_ = config_;
}

void ImpactCollection::enable(u64 now) {
  if (state_ != kIdle) {
    QVR_LOG("[Tessel]::doCommandEnable invalid state to enable service");
    return;
  }
  changeState(kEnabled, now);
  restarts_ = true;
  for (Stream* const stream : {&pressure_, &acceleration_, &motion_, &field_}) stream->held = 0;
  listener_.enable_sample_streams(true);
}

void ImpactCollection::configure(const Counts& wanted) {
  if (state_ != kEnabled) {
    QVR_LOG("[Tessel]::doCommandConfig invalid state to alter the tessel configuration");
    return;
  }
  if (wanted.timeout < wanted.high_rate_acceleration)
    QVR_LOG("Invalid tessel configuration- system is guaranteed to timeout");
  config_ = wanted;
  QVR_LOG(
      "[Tessel] set new configuration, fast accel (%d), accel (%d), pressure (%d), DM (%d), mag (%d), "
      "timeout %d",
      wanted.high_rate_acceleration, wanted.acceleration, wanted.pressure, wanted.device_motion, wanted.field,
      wanted.timeout);
}

void ImpactCollection::arm(u64 now) {
  if (state_ != kEnabled) {
    QVR_LOG("[Tessel]::doCommandArmTrigger invalid state to arm the trigger");
    return;
  }
  QVR_LOG("[Tessel] armed");
  for (Stream* const stream : {&fast_, &acceleration_, &field_, &motion_, &pressure_})
    stream->since_record = 0;
  changeState(kArmed, now);
  config_ = {.high_rate_acceleration = 49600,
             .acceleration = 8500,
             .pressure = 16800,
             .device_motion = 17000,
             .field = 8500,
             .audio = config_.audio,
             .timeout = config_.timeout};
}

void ImpactCollection::trigger(const TesselTriggerResult& result, u64 now) {
  constexpr u32 kMinuteAt100 = 6000, kMinuteAt200 = 12000;
  constexpr s32 kMinute = 60, kBefore = 10;  // in seconds
  // Limits `count` to the stored entries and those of the next minute. A negative `count` requests all of them: as a
  // u32, it is larger than their number.
  const auto limit = [](s32& count, u32 held, u32 after) {
    count = static_cast<s32>(std::min(held + after, static_cast<u32>(count)));
  };
  const s32 rate = static_cast<s32>(pressure_rate_);
  limit(config_.acceleration, acceleration_.held, kMinuteAt100);
  limit(config_.device_motion, motion_.held, kMinuteAt200);
  limit(config_.field, field_.held, kMinuteAt100);
  config_.pressure = std::min(static_cast<s32>(pressure_.held), rate * kBefore) + rate * kMinute;
  remaining_ = config_;
  QVR_LOG(
      "[Tessel] triggered fast accel (%d), accel (%d), pressure (%d), DM6 (%d), audio (%u), mag (%d), "
      "timeout %d",
      remaining_.high_rate_acceleration, remaining_.acceleration, remaining_.pressure,
      remaining_.device_motion, remaining_.audio, remaining_.field, remaining_.timeout);
  changeState(kTriggered, now);
  is_sending_ = true;
  TesselRecord record{.stream = TesselRecord::kTrigger, .state = state_};
  std::memcpy(record.data, &result, sizeof result);
  listener_.send(record, result.time, true);
}

// The following functions collect the entries of the streams.

template <typename Ring, typename Entry>
void ImpactCollection::add_entry(Stream& stream, Ring& ring, const Entry& entry, u64 now) {
  if (is_sending_ && ++stream.since_record >= stream.batch) {
    stream.since_record = 0;
    if (remaining_.*stream.count >= 1) send_batch(stream, ring, now);
    end_if_complete(now);
  }
  ring.push(entry);
}

template <typename Ring>
void ImpactCollection::send_batch(const Stream& stream, Ring& ring, u64 now) {
  s32& remaining = remaining_.*stream.count;
  const u32 count = std::min({static_cast<u32>(remaining), stream.batch, ring.count()});
  TesselRecord record{.stream = stream.name, .count = count};
  u8* to = record.data;
  for (u32 i = 0; i < count; ++i) {
    const auto& entry = ring.at(0);
    std::memcpy(to, &entry, sizeof entry);
    to += sizeof entry;
    ring.drop_oldest();
  }
  remaining -= static_cast<s32>(count);
  if (stream.count == &Counts::high_rate_acceleration) update_timeout(static_cast<s32>(count), now);
  record.state = state_;
  listener_.send(record, now, true);
}

void ImpactCollection::update_timeout(s32 entries, u64 now) {
  if (remaining_.timeout >= entries) {
    remaining_.timeout -= entries;
    return;
  }
  remaining_.timeout = 0;
  QVR_LOG("[Tessel] timed out!- must be reset for future use");
  changeState(kTimedOut, now);
  stop();
  QVR_LOG("Tessel hmx job timed out- aborting the collection");
  send_event(TesselRecord::kTimedOut, now, true);
}

void ImpactCollection::end_if_complete(u64 now) {
  const auto& [fast, acceleration, pressure, motion, field, audio, timeout] = remaining_;
  const s32 most = std::max({fast, acceleration, pressure, motion, field, audio});
  if (!is_sending_ || state_ != kTriggered || most >= 1) return;
  QVR_LOG("[Tessel] sent streaming finished");
  send_event(TesselRecord::kFinished, now, true);
  is_sending_ = false;
}

void ImpactCollection::begin_update() {
  if (!std::exchange(restarts_, false)) return;
  rings_.high_rate_acceleration.clear();
  rings_.acceleration.clear();
  rings_.field.clear();
  rings_.pressure.clear();
  rings_.motion.clear();
  rings_.axis.clear();
}

void ImpactCollection::add_high_rate_acceleration(const AccelerometerSample& entry, u64 now) {
  const auto [x, y, z] = entry.acceleration;
  add_entry(fast_, rings_.high_rate_acceleration, TesselVectorSample{x, y, z, entry.time}, now);
}
void ImpactCollection::add_acceleration(const AccelerometerSample& entry, u64 now) {
  const auto [x, y, z] = entry.acceleration;
  add_entry(acceleration_, rings_.acceleration, TesselVectorSample{x, y, z, entry.time}, now);
}
void ImpactCollection::add_magnetic_field(const CompassSample& entry, u64 now) {
  const auto [x, y, z] = entry.field;
  add_entry(field_, rings_.field, TesselVectorSample{x, y, z, entry.time}, now);
}
void ImpactCollection::add_motion(const DeviceMotionSample& entry, u64 now) {
  const auto [x, y, z, w] = entry.attitude;
  const auto [rx, ry, rz] = entry.rotation_rate;
  add_entry(motion_, rings_.motion, CollectedMotion{{x, y, z, w}, {rx, ry, rz}, entry.time}, now);
}

void ImpactCollection::add_pressure(const PressureSample& entry, u64 now) {
  if (!pressure_rate_) measure_pressure_rate(entry.time);
  add_entry(pressure_, rings_.pressure, entry, now);
}

void ImpactCollection::measure_pressure_rate(u64 time) {
  constexpr u32 kIntervals = 4, kBetween = 51;
  constexpr u64 kMaxInterval = 100'000;  // after a longer time, the measurement restarts: the sensor was off
  if (time > std::exchange(last_pressure_, time) + kMaxInterval) pressures_ = 0;
  if (!pressures_) first_pressure_ = time;
  if (pressures_++ < kIntervals) return;
  const u64 rate = kIntervals * u64{1'000'000} / std::max<u64>(time - first_pressure_, 1);
  pressure_rate_ = rate < kBetween ? 25 : 240;
  QVR_LOG("[Tessel] determined pressure rate,%u", pressure_rate_);
}

void ImpactCollection::add_axis(const TesselAxisRecord& record, u64 now) {
  rings_.axis.push(record);
  if (!is_sending_) return;
  TesselRecord sent{.stream = TesselRecord::kAxisRecord, .state = state_, .count = 1};
  std::memcpy(sent.data, &rings_.axis.at(0), sizeof record);
  rings_.axis.drop_oldest();
  listener_.send(sent, now, false);
}

void ImpactCollection::end_update() {
  acceleration_.held = rings_.acceleration.count();
  field_.held = rings_.field.count();
  motion_.held = rings_.motion.count();
  pressure_.held = rings_.pressure.count();
  if (is_sending_ || !pressure_rate_) return;
  constexpr u32 kBefore = 10;  // in seconds
  while (rings_.pressure.count() > pressure_rate_ * kBefore + 1) rings_.pressure.drop_oldest();
}
