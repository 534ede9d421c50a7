#include "hub/motion/core/service.h"

#include <algorithm>

#include "hub/framework/services/table.h"
#include "hub/motion/core/host_settings.h"
#include "hub/motion/core/modules.h"
#include "hub/motion/core/reports.h"

namespace {
constexpr u32 kMaxQueuedCommands = 6;
WakeReason wake_reason_ring[32];

constinit QVRHMXService motion(wake_reason_ring);
}  // namespace

SERVICE(motion, motion);

// Finds the sensors and starts the motion algorithms. Without an accelerometer or a gyroscope, the service stays in the
// state "not ready".
void QVRHMXService::systemReady(RunLoop& main) {
  motion_ = RunLoop::create("qvra", nullptr, 12288, 11);
  if (accelerometer_.registerDataCallback(on_acceleration_report, this, kSensorUsagePage,
                                          kAccelerometerUsage) != IoStatus::ok)
    return;
  gyroscope_ = HMX_service_find(kSensorUsagePage, kGyroscopeUsage);
  if (!gyroscope_) {
    QVR_LOG("HMX_service_find(%u, %u) failed.", kSensorUsagePage, kGyroscopeUsage);
    return;
  }

  wakes_.attach<&QVRHMXService::requestWake>(this, main);
  wakes_.signal();
  accelerometer_watcher_.attachWatcher<&QVRHMXService::update_accelerometer_request>(this, main);
  ignore(KSQ_queue_init(&commands_, kMaxQueuedCommands, sizeof(MotionCommand)));
  has_commands_.init<&QVRHMXService::handle_queued_commands>(this);
  motion_->addEventSource(has_commands_);
  has_log_.init<&QVRHMXService::drain_log>(this);
  main.addEventSource(has_log_);
  QVR_log_set_consumer(has_log_);

  reports_.start(main);
  sideband_.start(*motion_);
  start_motion_modules(*motion_, *this);
  is_ready_ = true;
}

// Sends the first message to the baseband only now, when all services can receive messages: it could be lost earlier.
void QVRHMXService::announce() {
  HMXService::announce();
  if (is_ready_) sideband_.send_hello();
}

IoStatus QVRHMXService::getReportDescriptor(Writer& out) {
  constexpr u8 kDescriptor[] = {0x06, 0x0C, 0xFF, 0x09, 0x01, 0xA1, 0x01, 0x85, 0x00, 0x15, 0x00,
                                0x26, 0xFF, 0x00, 0x75, 0x08, 0x95, 0x05, 0x81, 0x02, 0xC0};
  return out.write(kDescriptor) ? IoStatus::ok : IoStatus::no_space;
}

IoStatus QVRHMXService::getProperty(u32 key, Writer& out, Client) {
  switch (key) {
    case kChargerConnected:
      return out.write(static_cast<u8>(charger_is_connected_)) ? IoStatus::ok : IoStatus::no_space;
    case kCharging: return out.write(is_charging_) ? IoStatus::ok : IoStatus::no_space;
    default: return IoStatus::unsupported;
  }
}

IoStatus QVRHMXService::setProperty(u32 key, Bytes data, Client) {
  if (key < kChargerConnected || key > kSpeakerPlaying) return IoStatus::unsupported;
  if (key == kBatteryChargePath) {
    BatteryChargePath path{};
    std::ranges::copy(data.first(std::min(data.size(), sizeof path)), writable_bytes_of(path).begin());
    topics::charge_path.post(path);
    return IoStatus::ok;
  }
  if (data.size() != sizeof(u32)) return IoStatus::bad_argument;
  const u32 value = Reader(data).read<u32>();
  if (key == kBasebandFirmwareLoading) {
    topics::baseband_loads_firmware.post(value != 0);
    return IoStatus::ok;
  }
  if (key == kSpeakerPlaying) {
    topics::speaker_plays.post(value != 0);
    return IoStatus::ok;
  }
  if (key == kChargerConnected)
    charger_is_connected_ = value != 0;
  else
    is_charging_ = value;
  topics::charge_status.post({static_cast<u8>(charger_is_connected_), is_charging_});
  return IoStatus::ok;
}

IoStatus QVRHMXService::processCommand(u32 code, Bytes data, Writer& out) {
  std::array<u32, 2> head{};
  std::ranges::copy(data.first(std::min(data.size(), sizeof head)), writable_bytes_of(head).begin());
  QVR_LOG("QVRHMXService::processCommand(%d, ..., %d, ..., *%d) [%08x %08x]", code,
          static_cast<u32>(data.size()), static_cast<u32>(out.remaining()), head[0], head[1]);
  if (code != kMotionCommandCode) return IoStatus::unsupported;
  if (!is_ready_) {
    QVR_LOG("QVRHMXService::processCommand() called when not ready.");
    return IoStatus::not_ready;
  }
  if (data.empty() || data.size() != motion_command_length(std::to_integer<u8>(data[0]))) {
    QVR_LOG("Received bad command. inBufferSize=%u", static_cast<u32>(data.size()));
    return IoStatus::unsupported;
  }
  MotionCommand command{};
  std::ranges::copy(data, std::as_writable_bytes(std::span(command.bytes)).begin());
  if (KSQ_ST_IS_ERROR(KSQ_queue_try_add(&commands_, &command))) {
    QVR_LOG("Command buffer full.");
    return IoStatus::busy;
  }
  has_commands_.signal();
  return IoStatus::ok;
}

void QVRHMXService::handle_queued_commands() {
  for (MotionCommand command; !KSQ_ST_IS_ERROR(KSQ_queue_try_remove(&commands_, &command));) {
    handle_command(command);
    configure_motion_modules(command);
  }
}

void QVRHMXService::handle_command(const MotionCommand& command) {
  if (const auto* ping = command.as<Ping>()) {
    QVR_LOG("Ping %d", u32{ping->value});
    publish(PingReport{.value = ping->value});
  } else if (const auto* inputs = command.as<BasebandSignalOverride>()) {
    sideband_.override_inputs(*inputs);
  } else if (const auto* wanted = command.as<Configuration>()) {
    configure(*wanted);
  } else if (const auto* parameters = command.as<OnBodyDetection>()) {
    QVR_LOG("OnBodyDetectionParams");
    topics::on_body_detection.post(*parameters);
  } else if (const auto* fit = command.as<PressureBiasFit>()) {
    QVR_LOG("PressureBiasFit fMedianTemperatureOffsetCoefficient=%f, fPressureMedToc_FactoryTemp=%f",
            float{fit->slope}, float{fit->offset});
    topics::pressure_bias_fit.post(*fit);
  } else if (const auto* user = command.as<UserProfile>()) {
    HMX_main_runloop.run([this, user = *user] { reports_.store_user_profile(user); });
  } else if (const auto* seen = command.as<VisualLocalization>()) {
    topics::visual_localization.post(*seen);
  }
}

void QVRHMXService::configure(const Configuration& wanted) {
  QVR_LOG(
      "Configure enableStepCounting=%u enableActivity=%u activityForceCodeTransition=%u "
      "stepCountingForceCodeTransition=%u enableThreshold=%u enableOnBodyDetection=%u stickyISP=%u "
      "ISPMode=%u "
      "LogLevel=%d sendState=%u consumeBasebandSpeedInActivity=%u",
      wanted.step_reports, wanted.activity_reports, wanted.force_activity_change, wanted.force_step_change,
      wanted.threshold, wanted.on_body_detection, wanted.sticky_mode, wanted.mode, wanted.log_level,
      wanted.sends_state, wanted.uses_baseband_speed);
  QVR_LOG(
      "Configure fallStatsMode=%u fallStatsSensorRecordingActive=%u simulateEvent=%u "
      "userStudyPressureDataCollection=%u detectorEnabled=%u lastReplyBevTimestamp=%llu",
      wanted.fall_statistics, wanted.records_falls, wanted.simulates_fall, wanted.studies_pressure,
      wanted.detects_falls, u64{wanted.last_fall_answer});
  QVR_LOG(
      "Configure ignoreDynamicBias=%d gyroCoexDuringBasebandFirmwareLoad=%u "
      "gateDynamicBiasOnChargerStatus=%u "
      "supportsOISImprovements=%d gyroCoexDuringTopSpeakerUse=%d compassCoexDuringBasebandUse=%d",
      wanted.ignores_dynamic_bias, wanted.gyroscope_checks_baseband_loading, wanted.gyroscope_checks_charger,
      wanted.has_steady_optics, wanted.gyroscope_checks_speaker, wanted.compass_checks_baseband);
  if (wanted.threshold) {
    QVR_LOG("Bad configuration.");
    publish(ShortReport{ShortReport::kBadConfiguration});
    return;
  }
  QVR_log_set_level(wanted.log_level);
  log_level_ = wanted.log_level;
  HMX_main_runloop.run([this, wanted] { reports_.configure(wanted); });
  topics::configuration.post(wanted);
}

// Handles a message of the cellular baseband. The message selects which signals about the wearer's motion the hub sends
// to the baseband.
IoStatus QVRHMXService::writeData(u32, Bytes data, Client, const WriteReply* reply) {
  constexpr u8 kInputs = 0x40;
  constexpr u16 kAllInputs = 7;
  constexpr u32 kStaysQuiet = 4;
  if (!is_ready_ || !reply || !reply->function) return IoStatus::error;
  Reader reader(data);
  const u8 code = reader.read<u8>();
  const u16 wanted = reader.read<u16>();
  if (reader.failed() || reader.remaining() || code != kInputs) return IoStatus::unsupported;

  struct [[gnu::packed]] Answer {
    IoStatus status;
    u8 code = kInputs;
  } const answer{wanted > kAllInputs ? IoStatus::bad_argument : IoStatus::ok};
  reply->function(reply->context, reply->argument, bytes_of(answer), wanted & 1 ? 0 : kStaysQuiet);
  QVR_LOG("[Sideband],recvBBUartConfig,config,0x%02x,result,0x%08x", wanted, IoStatus{answer.status});
  if (answer.status == IoStatus::ok) motion_->run([this, wanted] { sideband_.configure(wanted); });
  return answer.status;
}

void QVRHMXService::handleNotification(const Notification& notification) {
  if (notification.code != Notification::rate || !gyroscope_ || notification.source != gyroscope_) return;
  const u32 hertz = notification.as<u32>();
  topics::gyroscope_interval.post(hertz ? 1'000'000 / hertz : 0);
}

// Stores a sample of the accelerometer. Called on the accelerometer's run loop.
void QVRHMXService::on_acceleration_report(void*, const HMX_report& report) {
  const auto sample = sample_in_report<HMX_motion_sample>(report, kAccelerationSample);
  if (sample && !sample->event) channels::accelerometer.push({to_vector3(*sample), report.header.time});
}

void QVRHMXService::update_accelerometer_request() {
  constexpr u32 kInterval = 10'000;
  ignore(accelerometer_.request_samples(accelerometer_watcher_.pendingCount() ? kInterval : 0,
                                        accelerometer_watcher_.max_latency()));
}

void QVRHMXService::endpointPowerChanged(HMXEndpoint&, bool on) {
  host_ = on ? HostState::awake : HostState::asleep;
  if (on) has_log_.signal();
}

void QVRHMXService::wake(WakeReason reason) {
  if (HMX_main_runloop.is_current())
    requestWake(reason);
  else
    wake_reasons_.push(reason);
}

void QVRHMXService::requestWake(const WakeReason& reason) {
  constexpr u16 kOther = 34;
  // Reasons that are sent to the host, indexed by WakeReason.
  constexpr u16 kHostReasons[] = {kOther, 5, kOther, kOther, 6, kOther, 5, kOther, kOther, 26};
  if (host_ != HostState::asleep) return;
  const u8 code = static_cast<u8>(reason);
  QVR_LOG("Waking AP.  reason=%d", code);
  host_ = HostState::waking;
  publish(ShortReport{ShortReport::kWakeRequest, code},
          flags_to_wake_host(code < std::size(kHostReasons) ? kHostReasons[code] : kOther));
}

void QVRHMXService::drain_log() {
  if (host_ == HostState::awake) QVR_log_drain(*this);
}
