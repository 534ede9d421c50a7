// Properties with which the host describes disturbances of the compass.
#include "hub/sensors/compass/fixed_point.h"
#include "hub/sensors/compass/magnetometer.h"

namespace {
IoStatus set_temperature_correction(Reader reader, TemperatureCorrection& correction) {
  const TemperatureCorrection wanted{reader.read<u32>(), read_fixed_point(reader, kQ8Scale)};
  if (reader.failed()) return HMX_failure(IoStatus::bad_argument);
  correction = wanted;
  return IoStatus::ok;
}
}  // namespace

IoStatus Magnetometer::getProperty(u32 key, Writer& out, Client client) {
  const auto reply_temperature = [&](const TemperatureCorrection& correction) {
    return write_values(out, correction.mode, to_fixed_point(correction.coefficients, kQ8Scale));
  };
  switch (key) {
    case kReservedZeros: return write_values(out, std::array<u8, 12>{});
    case kAlwaysOne: return write_values(out, u8{1});
    case kChargerCurrent: return reply_electric_current(out, charger_.version == 2, charger_.input);
    case kChargerCoefficients: return write_values(out, to_fixed_point(charger_.coefficients, kQ16Scale));
    case kHasCoarseResolution: return write_values(out, has_coarse_steps_);
    case kElectricCurrentCoefficients:
      return write_values(out, to_fixed_point(current_.negative, kQ16Scale),
                          to_fixed_point(current_.positive, kQ16Scale));
    case kElectricCurrent: return reply_electric_current(out, current_.is_on(), current_.input);
    case kCorrectionMatrixFromHostEnabled: return write_values(out, host_.has_matrix);
    case kHostChargerOn: return write_values(out, host_.has_charger);
    case kCorrectionMatrixFromHost: return write_values(out, host_.matrix);
    case kChargerCoefficientsFromHost: return write_values(out, host_.charger);
    case kHostCorrectionIsLocked: return write_values(out, host_.is_locked);
    case kTemperatureCorrection: return reply_temperature(host_temperature_);
    case kChipTemperatureCorrection: return reply_temperature(chip_temperature_);
    default: return Compass::getProperty(key, out, client);
  }
}

IoStatus Magnetometer::setProperty(u32 key, Bytes data, Client client) {
  if (is_suspended() && key != kSuspended) return HMX_failure(IoStatus::not_ready);
  Reader reader(data);
  switch (key) {
    case kChargerVersion: {
      const u8 version = reader.read<u8>();
      if (reader.failed()) return HMX_failure(IoStatus::bad_argument);
      HMX_log(kLogDebug, "Enable Charger Compensation - Version %u", version);
      charger_.version = version;
      return IoStatus::ok;
    }
    case kChargerCurrent: return set_electric_current<u64>(reader, charger_.version == 2, charger_.input);
    case kChargerCoefficients: {
      reader.read<u32>();
      const MagneticField coefficients = read_fixed_point(reader, kQ16Scale);
      if (reader.failed()) return HMX_failure(IoStatus::bad_argument);
      charger_.coefficients = coefficients;
      return IoStatus::ok;
    }
    case kElectricCurrentCoefficients: return set_electric_current_coefficients(data);
    case kElectricCurrent: return set_electric_current<s64>(reader, current_.is_on(), current_.input);
    case kCorrectionMatrixFromHostEnabled:
    case kHostChargerOn:
    case kCorrectionMatrixFromHost:
    case kChargerCoefficientsFromHost: return set_host_correction(key, data);
    case kHostCorrectionIsLocked: {
      const bool on = reader.read<u8>();
      if (reader.failed()) return HMX_failure(IoStatus::bad_argument);
      host_.is_locked = on;
      return IoStatus::ok;
    }
    case kTemperatureCorrection: return set_temperature_correction(reader, host_temperature_);
    case kChipTemperatureCorrection: return set_temperature_correction(reader, chip_temperature_);
    // These values arrive regularly, but each chip uses only one of them. The base class would log the others.
    case kBatteryCurrent:
    case kTemperatureFromHost: return IoStatus::unsupported;
    default: return Compass::setProperty(key, data, client);
  }
}

IoStatus Magnetometer::set_electric_current_coefficients(Bytes data) {
  constexpr u32 kOneSet = 16, kBothSets = 28;
  enum Mode : u8 { kOnlyNegative = 0, kBothDirections = 1 };
  Reader reader(data);
  const u8 mode = static_cast<u8>(reader.read<u32>());
  const MagneticField negative = read_fixed_point(reader, kQ16Scale);
  if (data.size() < kOneSet || (mode == kBothDirections && data.size() != kBothSets))
    return HMX_failure(IoStatus::bad_argument);
  current_.mode = mode;
  current_.negative = negative;
  if (mode == kBothDirections) current_.positive = read_fixed_point(reader, kQ16Scale);
  if (mode == kOnlyNegative) current_.positive = default_coefficients_for_positive_current();
  return IoStatus::ok;
}

IoStatus Magnetometer::set_host_correction(u32 key, Bytes data) {
  if (host_.is_locked) return HMX_failure(IoStatus::busy);
  Reader reader(data);
  const auto store = [&](auto& value) {
    const auto wanted = reader.read<std::remove_reference_t<decltype(value)>>();
    if (reader.failed()) return HMX_failure(IoStatus::bad_argument);
    value = wanted;
    return IoStatus::ok;
  };
  if (key == kCorrectionMatrixFromHost || key == kChargerCoefficientsFromHost) {
    reader.read<u32>();
    return key == kCorrectionMatrixFromHost ? store(host_.matrix) : store(host_.charger);
  }
  const bool on = reader.read<u8>();
  if (reader.failed()) return HMX_failure(IoStatus::bad_argument);
  (key == kCorrectionMatrixFromHostEnabled ? host_.has_matrix : host_.has_charger) = on;
  if (!on && key == kCorrectionMatrixFromHostEnabled) host_.matrix = diagonal(1 << 16);
  if (!on && key == kHostChargerOn) host_.charger = {};
  return IoStatus::ok;
}
