// Service "gesture": reports to the host when the wearer raises the wrist, and wakes the host. It runs on the main run
// loop; samples of the sensors wait in channels until they are processed there.

#include "hub/framework/services/table.h"
#include "hub/framework/trace/events.h"
#include "hub/motion/activity/records.h"
#include "hub/motion/core/modules.h"
#include "hub/motion/gesture/detector.h"
#include "hub/motion/gesture/protocol.h"
#include "hub/motion/gesture/schedule.h"

namespace {
enum class TraceCode : u32 {
  gesture_state_changed = 0x100000,
  control = 0x104000,
  raised = 0x110000,
  host_notified = 0x114000
};

template <typename... Arguments>
void trace(TraceCode code, Arguments... arguments) {
  HMX_trace_event_filtered(7, static_cast<u32>(code), 0, sizeof...(arguments), arguments...);
}

constinit AccelerometerSample accelerations[64]{};
constinit GyroscopeSample rotations[32]{};

class QVRHMXGestureService final : public HMXService {
 public:
  void systemReady(RunLoop& main) override;
  IoStatus getReportDescriptor(Writer& out) override;
  IoStatus processCommand(u32 code, Bytes data, Writer& out) override;
  void endpointPowerChanged(HMXEndpoint& endpoint, bool on) override;

 private:
  static constexpr u32 kFastGyroscopeInterval = 10'000;

  void onSample(const HMX_report& report);
  void startDetector(u8 mode);
  u32 samples_per_batch() const;
  void updateBatch();
  void update_sample_rate();
  void switch_gyroscope(bool on);

  void on_acceleration(const AccelerometerSample& entry);
  void on_rotation(const GyroscopeSample& entry);
  void on_activity(const ActivityResult& result);
  void on_session(const ActivitySession& session);
  // Returns the vector in axes where y points to the upper edge of the display, as the detector expects.
  Vector3 to_upright_axes(Vector3 v) const { return is_upside_down_ ? Vector3{-v.x, -v.y, v.z} : v; }

  u32 schedule_gesture_state(const ScheduleGestureStateCommand& command);
  u32 set_orientation(const WristOrientation& orientation);
  u32 control(const GestureControlCommand& command);

  void report_state();
  void publish(u8 state);
  void wake_host(u8 state);
  void send(u8 state, bool wakes);

  QVRGestureDetector detector_;
  GestureSchedule schedule_;
  QVREventChannel<AccelerometerSample> acceleration_{accelerations};
  QVREventChannel<GyroscopeSample> rotation_{rotations};
  ChannelReader<AccelerometerSample> acceleration_reader_{acceleration_};
  ChannelReader<GyroscopeSample> rotation_reader_{rotation_};
  Subscription<ActivityResult> activity_{topics::activity};
  Subscription<ActivitySession> session_{topics::activity_session};

  QVRHMXServiceInterface accelerometer_, gyroscope_;
  // Intervals of the accelerometer in microseconds: between samples, and between batches.
  u32 interval_ = 0, batch_ = 0;
  u64 last_sample_ = 0;  // stored here, because the detector clears its own time when a gesture ends
  bool is_started_ = false, gyroscope_is_on_ = false;
  bool is_upside_down_ = false;  // whether the watch is worn with its crown on the left

  // Settings of the host: whether gestures may wake it, and whether it receives reports while it is asleep.
  bool may_wake_ = false, reports_while_asleep_ = false;
  bool host_is_awake_ = false, is_waking_ = false;  // waking: the host was woken, but is not awake yet
  u8 reported_state_ = 0, reported_type_ = 0;       // of the latest report
  u16 raises_ = 0, drops_ = 0;
  u64 last_gesture_ = 0;
  ServiceRecord* wake_hints_ = nullptr;

  // Statistics for debugging.
  u32 wakes_ = 0, gyroscope_starts_ = 0;
  // These times are in microseconds. While the host wakes, `wake_latency_` contains the time at which it was woken.
  u64 wake_latency_ = 0, raise_latency_ = 0;
  u64 gyroscope_since_ = 0, gyroscope_total_ = 0;
};

void QVRHMXGestureService::systemReady(RunLoop& main) {
  HMXService::systemReady(main);
  const auto on_report = [](void* self, const HMX_report& report) {
    static_cast<QVRHMXGestureService*>(self)->onSample(report);
  };
  if (accelerometer_.registerDataCallback(on_report, this, kSensorUsagePage, kAccelerometerUsage) !=
          IoStatus::ok ||
      gyroscope_.registerDataCallback(on_report, this, kSensorUsagePage, kGyroscopeUsage) != IoStatus::ok)
    return;

  acceleration_reader_.attach<&QVRHMXGestureService::on_acceleration>(this, main);
  acceleration_reader_.enable();
  rotation_reader_.attach<&QVRHMXGestureService::on_rotation>(this, main);
  rotation_reader_.enable();
  activity_.attach<&QVRHMXGestureService::on_activity>(this, main);
  session_.attach<&QVRHMXGestureService::on_session>(this, main);
  startDetector(kWristRaises);
}

// Stores a sample. Called on the run loops of the sensors.
void QVRHMXGestureService::onSample(const HMX_report& report) {
  if (const auto turn = sample_in_report<HMX_motion_sample>(report, kGyroscopeSample))
    rotation_.push({to_vector3(*turn), 0, report.header.time});
  const auto sample = sample_in_report<HMX_motion_sample>(report, kAccelerationSample);
  if (sample && !sample->event) acceleration_.push({to_vector3(*sample), report.header.time});
}

IoStatus QVRHMXGestureService::getReportDescriptor(Writer& out) {
  constexpr u8 kDescriptor[] = {0x06, 0x0C, 0xFF, 0x09, 0x03, 0xA1, 0x01, 0x85, 0x00, 0x15, 0x00,
                                0x26, 0xFF, 0x00, 0x75, 0x08, 0x95, 0x10, 0x81, 0x02, 0xC0};
  return out.write(kDescriptor) ? IoStatus::ok : IoStatus::no_space;
}

void QVRHMXGestureService::startDetector(u8 mode) {
  if (is_started_ && detector_.selected_mode() == mode) return;
  QVR_LOG("[Gesture] Detector,start,%u,mode,%u", 1, mode);
  detector_.setMode(mode == kWristRaisesByGyroscope ? u8{kWristRaises} : mode);
  activity_.signal();
  session_.signal();
  update_sample_rate();
  is_started_ = true;
}

// Sets the accelerometer's interval for the detector's current mode. The detector can change this mode by itself.
void QVRHMXGestureService::update_sample_rate() {
  constexpr u32 kIntervals[] = {10'000, 10'000, 2'500};
  const u8 mode = detector_.selected_mode();
  const u32 interval = mode < std::size(kIntervals) ? kIntervals[mode] : 0;
  if (std::exchange(interval_, interval) == interval) {
    updateBatch();
    return;
  }
  batch_ = samples_per_batch();
  ignore(accelerometer_.request_samples(interval_, batch_));
}

// Returns the accelerometer's batch interval. The more evidence for a raise there is, the shorter is the interval.
u32 QVRHMXGestureService::samples_per_batch() const {
  constexpr u32 kMax = 8, kMin = 2;
  const u8 mode = detector_.selected_mode();
  const u32 most = mode == kWristRaises ? kMax : mode == kWristRaisesByGyroscope ? kMax - 1 : kMin;
  const u32 samples =
      detector_.is_arm_up() ? kMin : std::clamp(kMax - std::min(detector_.evidence(), kMax), kMin, most);
  return samples * interval_;
}
void QVRHMXGestureService::updateBatch() {
  if (const u32 wanted = samples_per_batch(); std::exchange(batch_, wanted) != wanted)
    ignore(accelerometer_.set_max_latency(batch_));
}

void QVRHMXGestureService::switch_gyroscope(bool on) {
  if (on) {
    ++gyroscope_starts_;
    gyroscope_since_ = last_sample_;
    QVR_LOG("[Gesture] EnableGyro");
  } else {
    if (gyroscope_since_) gyroscope_total_ += last_sample_ - gyroscope_since_;
    QVR_LOG("[Gesture] DisableGyro");
  }
  ignore(gyroscope_.request_samples(on ? kFastGyroscopeInterval : 0, 2 * kFastGyroscopeInterval));
  gyroscope_is_on_ = on;
}

void QVRHMXGestureService::on_rotation(const GyroscopeSample& entry) {
  if (gyroscope_is_on_) detector_.add_rotation(to_upright_axes(entry.rate), entry.time);
}

void QVRHMXGestureService::on_acceleration(const AccelerometerSample& entry) {
  if (!is_started_) return;
  last_sample_ = entry.time;
  const GestureState before = detector_.state();
  if (detector_.add(to_upright_axes(entry.acceleration), entry.time) && before != GestureState::none) {
    QVR_LOG("[FSM] %u,event,accel,transition,from,%u,to,%u", 1, before, detector_.state());
    trace(TraceCode::gesture_state_changed, before, detector_.state());
  }
  update_sample_rate();
  report_state();
}

void QVRHMXGestureService::on_activity(const ActivityResult& result) {
  detector_.activity = {result.state.activityCode, result.state.valid != 0};
}

void QVRHMXGestureService::on_session(const ActivitySession& session) {
  constexpr u8 kWithTurns = 0x13;
  const bool is_active = static_cast<u8>(session.activity) == kWithTurns;
  detector_.set_in_workout_with_wrist_turns(is_active);
  QVR_LOG("[Gesture] ActivitySession,%d", session.activity);
}

// Reports a changed state. A state that the host has scheduled takes precedence over all others.
void QVRHMXGestureService::report_state() {
  u8 state = static_cast<u8>(detector_.state());
  const bool needs_gyroscope =
      detector_.selected_mode() == kWristRaisesByGyroscope || detector_.is_session_active();
  const bool switches_gyroscope = needs_gyroscope != gyroscope_is_on_;
  if (switches_gyroscope) {
    switch_gyroscope(needs_gyroscope);
    state = needs_gyroscope ? GestureReport::kGyroscopeOn : GestureReport::kGyroscopeOff;
  }
  const u8 scheduled = schedule_.at(last_sample_);
  if (scheduled) state = scheduled;
  raise_latency_ = 0;
  if (state == reported_state_) return;

  // Switching the gyroscope does not change the gesture. If the gesture were reported again afterwards, a wrist that is
  // still up would wake the host a second time.
  if (scheduled || !switches_gyroscope) reported_state_ = state;
  reported_type_ = scheduled ? GestureReport::kScheduledStateType : static_cast<u8>(detector_.type());
  if (!scheduled && detector_.type() == GestureType::forced) return;
  publish(state);
}

void QVRHMXGestureService::publish(u8 state) {
  switch (static_cast<GestureState>(state)) {
    case GestureState::none: return;
    case GestureState::raised:
      if (const u64 level = detector_.levelSince()) raise_latency_ = last_sample_ - level;
      ++raises_;
      if (!host_is_awake_ && may_wake_) {
        ++wakes_;
        wake_latency_ = last_sample_;
      }
      last_gesture_ = last_sample_;
      wake_host(state);
      return;
    case GestureState::held: wake_host(state); return;
    case GestureState::lowered:
      last_gesture_ = last_sample_;
      ++drops_;
      break;
    default: break;
  }
  // The link of a waking host keeps this report, and delivers it after the report that woke the host.
  if (host_is_awake_ || is_waking_ || reports_while_asleep_) send(state, false);
}

void QVRHMXGestureService::wake_host(u8 state) {
  constexpr u8 kSomething = 1;
  if (!may_wake_) return;
  trace(TraceCode::raised);
  if (!wake_hints_) wake_hints_ = HMX_service_find_by_name("wakehint");
  if (wake_hints_) HMX_service_publish_data(wake_hints_, 0, HMX_get_time(), bytes_of(kSomething));
  if (!host_is_awake_) is_waking_ = true;
  if (detector_.selected_mode() == kMotionBursts) last_gesture_ = last_sample_;
  send(state, true);
}

void QVRHMXGestureService::send(u8 state, bool wakes) {
  constexpr u16 kWakeReason = 7;
  const GestureReport report{.state = state,
                             .type = reported_type_,
                             .host_is_awake = host_is_awake_,
                             .raises = raises_,
                             .drops = drops_,
                             .time = last_gesture_};
  trace(TraceCode::host_notified, state, reported_type_, host_is_awake_, is_waking_);
  HMX_service_publish_data(record, wakes ? flags_to_wake_host(kWakeReason) : 0, HMX_get_time(),
                           bytes_of(report));
  QVR_LOG("[Gesture] notify state,%u,type,%u,hostAwake,%u,wakePending,%u,wakeAP,%u", state, reported_type_,
          host_is_awake_, is_waking_, wakes);
}

void QVRHMXGestureService::endpointPowerChanged(HMXEndpoint&, bool on) {
  host_is_awake_ = on;
  wake_latency_ = on && is_waking_ ? last_sample_ - wake_latency_ : 0;
  if (on) is_waking_ = false;
}

IoStatus QVRHMXGestureService::processCommand(u32 code, Bytes data, Writer& out) {
  if (code != kGestureCommandCode || data.empty()) return IoStatus::unsupported;
  const auto serve = [&]<typename Command>(u32 (QVRHMXGestureService::*handler)(const Command&)) {
    if (std::to_integer<u8>(data[0]) != Command::kId || data.size() != sizeof(Command)) return false;
    const u32 result = (this->*handler)(Reader(data).read<Command>());
    if (out.remaining() >= sizeof result) out.write(result);
    return true;
  };
  const bool is_served = serve(&QVRHMXGestureService::schedule_gesture_state) ||
                         serve(&QVRHMXGestureService::set_orientation) ||
                         serve(&QVRHMXGestureService::control);
  return is_served ? IoStatus::ok : IoStatus::unsupported;
}

u32 QVRHMXGestureService::schedule_gesture_state(const ScheduleGestureStateCommand& command) {
  if (command.state) return schedule_.add(command.state, command.after, HMX_get_time());
  schedule_.clear();
  return 1;
}

u32 QVRHMXGestureService::set_orientation(const WristOrientation& orientation) {
  topics::wrist.post(orientation);
  if (const bool is_upside_down = !orientation.crown; is_upside_down != is_upside_down_) {
    detector_.resetGesture();
    detector_.resetRaiseBookkeeping();
    is_upside_down_ = is_upside_down;
  }
  return 1;
}

u32 QVRHMXGestureService::control(const GestureControlCommand& command) {
  const auto [id, wanted, option, unused] = command;
  QVR_LOG("[Gesture] Received Control Mode,%d,Options,%d", wanted, option);
  trace(TraceCode::control, wanted, option);
  switch (wanted) {
    case GestureControlCommand::kReset:
      detector_.resetGesture();
      updateBatch();
      raises_ = drops_ = 0;
      break;
    case GestureControlCommand::kForceRaise:
      detector_.force();
      updateBatch();
      break;
    case GestureControlCommand::kDetectMotionBursts: {
      const float threshold = static_cast<float>(option) / 1000;
      startDetector(kMotionBursts);
      detector_.bursts.threshold = threshold * threshold;
      break;
    }
    case GestureControlCommand::kDetectWristRaises: startDetector(kWristRaises); break;
    case GestureControlCommand::kAllowHostWake: may_wake_ = option != 0; break;
    case GestureControlCommand::kReportsWhileAsleep: reports_while_asleep_ = option != 0; break;
    default: break;
  }
  return 1;
}

constinit QVRHMXGestureService gesture;

// Forwards the host's messages about workouts to their subscribers, such as the gesture service.
class SessionRelay final : public QVRMotionModule {
 public:
  void onSystemReady(RunLoop&, QVRHMXService&) override {}
  void onCommand(const MotionCommand& command) override {
    if (const auto* session = command.as<ActivitySession>()) topics::activity_session.post(*session);
  }
};
constinit SessionRelay session_relay;
}  // namespace

SERVICE(gesture, gesture);
MOTION_MODULE(gesture, session_relay);
