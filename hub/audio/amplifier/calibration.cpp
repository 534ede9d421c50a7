#include "hub/audio/amplifier/calibration.h"

#include <algorithm>

#include "hub/audio/amplifier/registers.h"
#include "hub/audio/failure.h"

namespace {
bool has_valid_checksum(Bytes record) {
  u16 sum = Reader(record.last(sizeof(u16))).read<u16>();
  for (const std::byte byte : record.first(record.size() - sizeof(u16))) sum += std::to_integer<u16>(byte);
  return sum == 0;
}

struct RecordFormat {
  u32 tag;
  u8 first_version, last_version;
  const char *size_text, *tag_text, *version_text;  // for the log
};
constexpr RecordFormat kHallSensorRecordFormat{
    kHallSensorTag,
    4,
    5,
    "inPropertyDataSize >= kSyscfgPSClSize",
    "inPsclPtr->mMagic == kVelkoHallEffectSensorCalDataMagicNumber",
    "((inPsclPtr->mVersion == kPSClVersion4) || (inPsclPtr->mVersion == kPSClVersion5))"};
constexpr RecordFormat kAmplifierVariantRecordFormat{kVariantTag,
                                                     1,
                                                     1,
                                                     "inPropertyDataSize >= kSyscfgZaNDSize",
                                                     "inZandPtr->mMagic == kVelkoZaNDCalDataMagicNumber",
                                                     "inZandPtr->mVersion == kSyscfgZaNDVersion"};

template <std::size_t size>
IoStatus take(Bytes record, const RecordFormat& kind, std::array<u8, size>& out) {
  if (record.size() < size)
    return log_node_failure(FailureKind::condition, kind.size_text, IoStatus::bad_argument);
  record = record.first(size);
  Reader reader(record);
  const u32 tag = reader.read<u32>();
  const u8 version = reader.read<u8>();
  const char* const wrong = tag != kind.tag                                               ? kind.tag_text
                            : version < kind.first_version || version > kind.last_version ? kind.version_text
                            : !has_valid_checksum(record) ? "runningChecksum == 0"
                                                          : nullptr;
  if (wrong) return log_node_failure(FailureKind::condition, wrong, IoStatus::bad_argument);
  std::memcpy(out.data(), record.data(), size);
  return IoStatus::ok;
}
}  // namespace

IoStatus AmplifierCalibration::store_hall_sensor_calibration(Bytes record) {
  const IoStatus status = take(record, kHallSensorRecordFormat, hall_sensor);
  has_hall_sensor |= status == IoStatus::ok;
  return status;
}

IoStatus AmplifierCalibration::store_amplifier_variant_record(Bytes record) {
  const bool is_too_short = record.size() < kAmplifierVariantRecordSize;  // take() refuses it
  if (!is_too_short && (!has_variant_boost || !has_variant_protection))
    return log_node_failure(FailureKind::condition,
                            "mHasZandrelBoostCfgOverride && mHasZandrelAmp1BPEOverride", IoStatus::no_mapping,
                            "take_variant");
  const IoStatus status = take(record, kAmplifierVariantRecordFormat, variant);
  if (status == IoStatus::ok && uses_variant_settings()) {
    boost = variant_boost;
    protection = variant_protection;
  }
  return status;
}

IoStatus AmplifierCalibration::configure_boost_coefficients() const {
  using namespace amplifier;
  constexpr AmplifierBoostCoefficients kBuiltIn{.integral = 0x0301'0010,
                                                .proportional = 0x03A1'2910,
                                                .error_filter = 0,
                                                .idle = 0x0063'0005,
                                                .discontinuous = 0x0071'0030};
  const AmplifierBoostCoefficients& used = has_boost ? boost : kBuiltIn;
  const Setting gains[] = {{kBoostDiscontinuousMode, used.discontinuous},
                           {kBoostIntegralGain, used.integral},
                           {kBoostProportionalGain, used.proportional}};
  IoStatus status = write(gains);
  if (status == IoStatus::ok && has_boost) status = write(kBoostErrorFilter, used.error_filter);
  if (status == IoStatus::ok) status = write(kBoostIdle, used.idle);
  return log_node_failure(FailureKind::call, "ret", status);
}

// The fields are single bytes at fixed offsets of the host's record.
IoStatus AmplifierCalibration::configure_hall_sensor() const {
  constexpr u32 kVersion = 4, kFirst = 31, kSecond = 33, kThird = 571, kFourth = 572;
  const bool has_fourth = hall_sensor[kVersion] == 5;
  const u32 value = (hall_sensor[kFirst] & 0x7F) << 24 | (hall_sensor[kSecond] & 0x7F) << 16 |
                    (hall_sensor[kThird] & 3) | (has_fourth ? (hall_sensor[kFourth] & 7) << 8 : 0);
  return amplifier::change(amplifier::kHallSensor, has_fourth ? 0x7F7F'0703 : 0x7F7F'0003, value);
}

IoStatus AmplifierCalibration::configureAmpBPEOverRide() const {
  using namespace amplifier;
  const Setting settings[] = {{kProtectionThreshold, protection.threshold},
                              {kProtectionAttenuation, protection.attenuation},
                              {kProtectionOptions, protection.options}};
  return log_node_failure(FailureKind::call, "ret", write(settings));
}

IoStatus AmplifierCalibration::restore_common_circuit_settings() const {
  if (has_hall_sensor)
    if (const IoStatus status = configure_hall_sensor(); status != IoStatus::ok) return status;
  if (has_own_protection()) ignore(configureAmpBPEOverRide());
  return IoStatus::ok;
}
