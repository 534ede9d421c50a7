// Test modes for production and diagnosis. A mode has to be ended before another one can be started.
#include "hub/framework/log.h"
#include "hub/sensors/base/sensor.h"

IoStatus FervonSensor::checkOperatingMode(SensorTestMode, u32 to, Bytes) {
  switch (SensorTestMode(to)) {
    case SensorTestMode::off:
    case SensorTestMode::paused:
    case SensorTestMode::stream:
    case SensorTestMode::silent:
    case SensorTestMode::noise:
    case SensorTestMode::host_only:
    case SensorTestMode::log_state_changes:
    case SensorTestMode::operating: return IoStatus::ok;
    default: return IoStatus::unsupported;
  }
}

IoStatus FervonSensor::setOperatingMode(u8 mode) {
  constexpr u32 kOperatingMode = 2;
  if (!canChangeOperatingMode(kOperatingMode)) return HMX_failure(IoStatus::not_permitted);
  operating_mode_ = mode;
  return IoStatus::ok;
}
void FervonSensor::clearOperatingMode() {
  operating_mode_ = 0;
  ignore(updateReportState());
}

IoStatus FervonSensor::set_test_mode(Bytes data) {
  Reader reader(data);
  const u32 wanted = reader.read<u32>();
  if (reader.failed()) return HMX_failure(IoStatus::bad_argument);
  const SensorTestMode from = controller->test_mode, to{wanted};
  const bool is_one_active = from != SensorTestMode::off && to != SensorTestMode::off;
  if (is_one_active && from != to) return HMX_failure(IoStatus::exclusive_access);
  if (const IoStatus status = checkOperatingMode(from, wanted, data); status != IoStatus::ok)
    return HMX_failure(status);
  controller->test_mode = to;
  if (to == SensorTestMode::off) return end_test_mode(from);
  if (to == SensorTestMode::paused && from == to) return IoStatus::ok;
  const IoStatus status = begin_test_mode(to, data);
  if (status != IoStatus::ok && from == SensorTestMode::off) {
    controller->test_mode = from;
    ignore(end_test_mode(to));  // the chip may have failed after a part of the mode had taken effect
  }
  return status;
}

IoStatus FervonSensor::begin_test_mode(SensorTestMode mode, Bytes data) {
  Reader reader(data.subspan(sizeof mode));
  const auto next = [&](u32 usual) { return reader.remaining() < sizeof usual ? usual : reader.read<u32>(); };
  switch (mode) {
    case SensorTestMode::paused: return pause();
    case SensorTestMode::silent:
    case SensorTestMode::host_only: return updateReportState();
    case SensorTestMode::stream: {
      const u32 interval = next(10'000);
      HMX_log(kLogDebug, "%s %s:active test mode [interval: %d]", device_.vendor, device_.model, interval);
      return updateReportState(interval, test_client());
    }
    case SensorTestMode::noise:
      controller->noise_kind = next(SensorController::kConstantNoise);
      controller->noise_level = next(SensorController::kDefaultNoiseLevel);
      HMX_log(kLogDebug, "%s %s:FingerID test mode [mode=%d lvl=%d amp:%d]", device_.vendor, device_.model,
              controller->noise_kind, controller->noise_level, noiseAmplitude(controller->noise_level));
      return IoStatus::ok;
    case SensorTestMode::log_state_changes:
      return HMX_service_register_callback(record, CallbackKind::state, logNotification, this, this);
    case SensorTestMode::operating:
      return reader.remaining() < sizeof(u32) ? HMX_failure(IoStatus::bad_argument)
                                              : setOperatingMode(static_cast<u8>(reader.read<u32>()));
    default: return IoStatus::ok;
  }
}

IoStatus FervonSensor::end_test_mode(SensorTestMode mode) {
  HMX_log(kLogDebug, "end test mode");
  switch (mode) {
    case SensorTestMode::paused: return resume();
    case SensorTestMode::stream: controller->remove(test_client()); break;
    case SensorTestMode::noise: controller->noise_level = SensorController::kDefaultNoiseLevel; break;
    case SensorTestMode::log_state_changes:
      ignore(HMX_service_unregister_callback(record, CallbackKind::state, logNotification, this, this));
      break;
    case SensorTestMode::operating: clearOperatingMode(); return IoStatus::ok;
    default: break;
  }
  return updateReportState();
}

void FervonSensor::logNotification(void*, const HMX_report& report) {
  const u32 value = report.payload.size() == sizeof value ? Reader(report.payload).read<u32>() : 0;
  HMX_log(kLogDebug, "%s::notification %d ts=%llu size=%zu [%x]", report.from.name, report.header.type,
          static_cast<unsigned long long>(report.header.time), report.payload.size(), value);
}
