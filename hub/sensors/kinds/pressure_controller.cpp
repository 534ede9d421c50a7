#include "hub/sensors/kinds/pressure_controller.h"

#include "hub/framework/log.h"
#include "hub/framework/services/reply.h"
#include "hub/sensors/base/component_check.h"
#include "hub/sensors/base/sensor.h"

namespace {
constexpr u32 kAccelerationInterval = 10'000;

// Returns the current time in the type that %llu requires.
unsigned long long now() { return HMX_get_time(); }
}  // namespace

// Functions that read and change the settings of the compensation.

bool PressureController::is_active() const {
  return is_enabled_ && accelerometer_ && sensor.output_mode == OutputMode::processed;
}

IoStatus PressureController::setProperty(u32 key, Bytes data) {
  Reader reader(data);
  if (key == kConfiguration) {
    const auto configuration = reader.read<PressureCompensation>();
    return reader.failed() ? HMX_failure(IoStatus::bad_argument) : configure(configuration);
  }
  if (key != kIsEnabled) return IoStatus::bad_argument;
  const bool on = reader.read<u32>();
  return reader.failed() ? HMX_failure(IoStatus::bad_argument) : enable(on);
}

IoStatus PressureController::getProperty(u32 key, Writer& out) {
  IoStatus status = IoStatus::ok;
  switch (key) {
    case kConfiguration:
      if (accelerometer_) status = HMX_reply(out, configuration_);
      break;
    case kIsEnabled: status = HMX_reply_u32(out, is_enabled_); break;
    case kIsSupported: status = HMX_reply_u32(out, 1); break;
    case kIsActive: status = HMX_reply_u32(out, is_active()); break;
    default: return IoStatus::bad_argument;
  }
  return status == IoStatus::ok ? status : HMX_failure(status);
}

IoStatus PressureController::configure(const PressureCompensation& configuration) {
  configuration_ = configuration;
  if (accelerometer_) return IoStatus::ok;
  accelerometer_ = HMX_service_find(kSensorUsagePage, kAccelerometerUsage);
  if (!accelerometer_) {
    HMX_log(kLogError, "PressureAccelCompensator failed to initialize");
    return IoStatus::ok;
  }
  ignore(HMX_service_register_data_callback(accelerometer_, on_acceleration, this, this));
  const auto [x, y, z] = configuration.coefficients;
  HMX_log(1, "PressureAccelCompensator initialized: %u, %u, %u", x, y, z);
  run(is_active() && sensor.rates.report);
  ignore(sensor.apply_latency());
  return IoStatus::ok;
}

// Returns the largest latency that all clients accept. While pressure samples are corrected for movements of the wrist,
// the latency is limited, because the necessary accelerations are only stored for a short time.
u32 PressureController::latency() {
  const u32 latency = lowest_client_latency();
  return is_active() ? std::min(latency, kMaxBatchTime) : latency;
}

IoStatus PressureController::enable(bool on) {
  const char* const answer = !accelerometer_ ? "cannot be modified" : on ? "enabled" : "disabled";
  HMX_log(kLogDebug, "PrAs algorithm state : %s manually", answer);
  if (!accelerometer_ || std::exchange(is_enabled_, on) == on) return IoStatus::ok;
  run(is_active() && requestedInterval());
  ignore(sensor.apply_latency());
  return IoStatus::ok;
}

void PressureController::outputModeChanged(u32) {
  run(is_active() && requestedInterval());
  ignore(sensor.apply_latency());
}

void PressureController::sensorIntervalChanged(u32 interval) {
  SensorController::sensorIntervalChanged(interval);
  if (is_active()) run(interval);
}

// Starts or stops the correction for movements of the wrist. While it runs, the controller is a client of the
// accelerometer.

void PressureController::run(bool on) {
  if (!accelerometer_ || on == is_running_) return;
  if (on)
    start();
  else
    stop();
}

// Requests accelerations with the latency that the clients of the pressure sensor accept. Errors are ignored, because
// an accelerometer that fails keeps the request and may deliver samples later.
void PressureController::request_accelerations(u32 interval) const {
  const u32 latency = std::clamp(max_latency(), kAccelerationInterval, kMaxBatchTime);
  ignore(HMX_service_set_property(accelerometer_, kLatency, bytes_of(latency), this));
  ignore(HMX_service_set_property(accelerometer_, kReportInterval, bytes_of(interval), this));
}

void PressureController::on_max_latency_changed() {
  if (is_running_) request_accelerations(kAccelerationInterval);
}

void PressureController::start() {
  accelerations_.clear();
  waiting_.clear();
  is_running_ = true;
  request_accelerations(kAccelerationInterval);
  HMX_log(kLogDebug, "PressureAccelCompensator started @ %llu", now());
}

void PressureController::stop() {
  is_running_ = false;
  accelerations_.clear();
  delayed_ = 0;
  while (!waiting_.is_empty()) deliver_compensated_sample(waiting_.pop_oldest(), nullptr);
  request_accelerations(0);
  HMX_log(kLogDebug, "PressureAccelCompensator stopped @ %llu", now());
}

// Functions that process samples.

void PressureController::on_acceleration(void* self, const HMX_report& report) {
  if (report.header.type != kAccelerationSample) return;
  PressureController& controller = *static_cast<PressureController*>(self);
  controller.sensor.run_loop->run([&controller, acceleration = SensorReport(report)] {
    if (!controller.is_running_) return;
    controller.accelerations_.push(acceleration);
    controller.pair_samples_with_accelerations();
  });
}

void PressureController::deliverReport(const SensorReport& report, bool force, u32 flags) {
  if (report.header.type != kSensorData) HMX_assert_fail(report.header.type);
  if (!is_running_) return SensorController::deliverReport(report, force, flags);
  while (!waiting_.is_empty() && is_sample_overdue(report.header.time)) {
    deliver_compensated_sample(waiting_.pop_oldest(), nullptr);
    count_delayed_sample();
  }
  waiting_.add({force, flags, report});
  pair_samples_with_accelerations();
}

void PressureController::count_delayed_sample() {
  constexpr u32 kWorthExamining = 1800;
  if (++delayed_ != kWorthExamining) return;
  HMX_request_register_snapshot();
  HMX_log(kLogError, "Pressure queue blocked : num delayed samples = %u @ %llu", delayed_, now());
}

// Returns whether the oldest pressure sample is delivered without correction, because the accelerometer is late, off or
// broken.
bool PressureController::is_sample_overdue(u64 time) const {
  return waiting_.is_full() || waiting_[0].report.header.time + 3 * kMaxBatchTime < time;
}

void PressureController::pair_samples_with_accelerations() {
  while (!waiting_.is_empty() && pair_next_sample_with_acceleration()) {
  }
}

// Corrects the oldest pressure sample with the last acceleration before it. Returns false if a later acceleration may
// still arrive.
bool PressureController::pair_next_sample_with_acceleration() {
  const u64 time = waiting_[0].report.header.time;
  bool has_later = false;
  const SensorReport* before = nullptr;
  for (u32 i = accelerations_.count(); i-- > 0 && !before;) {
    const u64 other = accelerations_[i].header.time;
    if (has_later && other < time) before = &accelerations_[i];
    if (other > time) has_later = true;
  }
  if (!has_later) return false;
  if (const u32 delayed = std::exchange(delayed_, 0))
    HMX_log(3, "Pressure queue unblocked : num delayed samples = %u @ %llu", delayed, now());
  deliver_compensated_sample(waiting_.pop_oldest(), before);
  return true;
}

void PressureController::deliver_compensated_sample(const PendingSample& pressure,
                                                    const SensorReport* acceleration) {
  SensorReport forms[] = {pressure.report, pressure.report};
  forms[1].header.type = kInternalPressureSample;
  if (acceleration) {
    constexpr s64 kScale = -65'536'000;
    const auto felt = acceleration->as<HMX_motion_sample>();
    const auto& [x, y, z] = configuration_.coefficients;
    const s64 sum = s64{x} * felt.x + s64{y} * felt.y + s64{z} * felt.z;
    auto sample = pressure.report.as<HMX_pressure_sample>();
    sample.pressure += static_cast<u32>(sum / kScale);
    forms[0].set(sample);
  }
  send_to_clients(forms, pressure.force, pressure.flags);
}
