#include "hub/sensors/kinds/pressure.h"

#include "hub/framework/log.h"
#include "hub/sensors/base/component_check.h"
#include "hub/sensors/kinds/descriptor.h"

void Pressure::systemReady(RunLoop& main) {
  ignore(initReporting("pressure"));
  FervonSensor::systemReady(main);
}

void Pressure::emitSample(u64 time, s32 temperature, u32 pressure) {
  if (!shouldEmit(time)) return;
  if (component_check) component_check->sampleSeen(time);
  last_sample_time = time;
  const HMX_pressure_sample sample{
      .number = static_cast<u16>(sample_counter()), .pressure = pressure, .temperature = temperature};
  controller->deliverReport({kSensorData, time, sample_counter(), sample}, false, 0);
}

namespace {
// Converts a property number of the host to the controller's property number.
u32 to_controller_property(u32 key) {
  switch (key) {
    case kPressureCompensation: return PressureController::kConfiguration;
    case kPressureCompensationEnabled: return PressureController::kIsEnabled;
    case kPressureCompensationSupported: return PressureController::kIsSupported;
    default: return PressureController::kIsActive;
  }
}
}  // namespace

IoStatus Pressure::getProperty(u32 key, Writer& out, Client client) {
  constexpr u32 kOldChipRecord = 32;
  switch (key) {
    case kUnknownPressureSetting4: return reply_number(out, &Pressure::getChipValue4);
    case kUncorrected: return HMX_reply_u32(out, output_mode == OutputMode::uncorrected);
    case kOldChipRecord:
    case kPressureChipRecord: return getChipRecord(out);
    case kUnknownPressureSetting209: return reply_number(out, &Pressure::getChipValue209);
    case kUnknownPressureSetting210: return reply_number(out, &Pressure::getChipValue210);
    case kPressureCompensation:
    case kPressureCompensationEnabled:
    case kPressureCompensationSupported:
    case kPressureCompensationActive: return controller->getProperty(to_controller_property(key), out);
    default: return FervonSensor::getProperty(key, out, client);
  }
}

IoStatus Pressure::set_output_mode(OutputMode mode) {
  output_mode = mode;
  controller->outputModeChanged(static_cast<u32>(mode));
  return IoStatus::ok;
}

IoStatus Pressure::setProperty(u32 key, Bytes data, Client client) {
  if (is_suspended() && key != kSuspended) return HMX_failure(IoStatus::not_ready);
  Reader reader(data);
  const u32 value = reader.read<u32>();
  const auto if_complete = [&](auto set) { return reader.failed() ? IoStatus::bad_argument : set(); };
  switch (key) {
    case kUnknownPressureSetting4: return if_complete([&] { return setChipValue4(value); });
    case kUncorrected:
      return if_complete(
          [&] { return set_output_mode(value ? OutputMode::uncorrected : OutputMode::processed); });
    case kPressureCalibration: return setCalibrationRecord(data);
    case kRawOutput:
      return if_complete([&] { return set_output_mode(value ? OutputMode::raw : OutputMode::processed); });
    case kUnknownPressureSetting209: return if_complete([&] { return setChipValue209(value); });
    case kUnknownPressureSetting210: return if_complete([&] { return setChipValue210(value); });
    case kPressureCompensation:
    case kPressureCompensationEnabled: return controller->setProperty(to_controller_property(key), data);
    default: return FervonSensor::setProperty(key, data, client);
  }
}

IoStatus Pressure::getReportDescriptor(Writer& out) {
  return HMX_reply(out,
                   sensor_descriptor(kEnvironmentUsagePage, kPressureUsage, sizeof(HMX_pressure_sample)));
}
bool Pressure::matchesUsage(u32 page, u32 usage) {
  return page == kEnvironmentUsagePage && usage == kPressureUsage;
}
