// Functions behind the amplifier's properties, which the host reads and writes.
#include "hub/audio/amplifier/chip.h"
#include "hub/audio/amplifier/registers.h"
#include "hub/audio/failure.h"

u32 AmplifierChip::bus_ready_flag() const { return amplifier::bus().isReady(true); }

// Writes the settings of the brown-out protection. They belong to the part of the chip that all channels share
// (AmplifierPower::kCommonCircuits), and are lost when this part is switched off.
void AmplifierChip::apply_protection() {
  if (isDeviceReady() && power_.are_common_circuits_on()) ignore(calibration_.configureAmpBPEOverRide());
}
void AmplifierChip::apply_boost() {
  if (isDeviceReady()) ignore(calibration_.configure_boost_coefficients());
}

static IoStatus check_max_size(Bytes data, u64 size) {
  return log_node_failure(
      FailureKind::call, "super::_setProperty(inProperty, inPropertyData, inPropertyDataSize)",
      data.size() > size ? node_property::refuse_wrong_size(data.size(), size) : IoStatus::ok,
      "check_longest");
}

IoStatus AmplifierChip::set_hall_sensor_calibration(AmplifierChip& self, Bytes data) {
  IoStatus status = check_max_size(data, kHallSensorRecordSize);
  if (status == IoStatus::ok) status = self.calibration_.store_hall_sensor_calibration(data);
  return status == IoStatus::ok && self.isDeviceReady() && self.power_.are_common_circuits_on()
             ? self.calibration_.configure_hall_sensor()
             : status;
}
IoStatus AmplifierChip::set_variant_record(AmplifierChip& self, Bytes data) {
  const IoStatus status = self.calibration_.store_amplifier_variant_record(data);
  if (status != IoStatus::ok) return status;
  self.apply_boost();
  if (self.calibration_.has_own_protection()) self.apply_protection();
  return status;
}

template <auto record, auto has_record>
IoStatus AmplifierChip::keep(AmplifierChip& self, Bytes data) {
  auto& kept = self.calibration_.*record;
  constexpr bool kIsBoost =
      std::is_same_v<std::remove_reference_t<decltype(kept)>, AmplifierBoostCoefficients>;
  if (data.size() < sizeof kept)
    return log_node_failure(FailureKind::condition,
                            kIsBoost ? "inPropertyDataSize >= sizeof(CS35L92BoostConfig)"
                                     : "inPropertyDataSize >= sizeof(CS35L92AmpBPEConfig)",
                            IoStatus::bad_argument);
  if (const IoStatus status = check_max_size(data, sizeof kept); status != IoStatus::ok) return status;
  std::memcpy(&kept, data.data(), sizeof kept);
  self.calibration_.*has_record = true;
  return IoStatus::ok;
}

using Calibration = AmplifierCalibration;
IoStatus AmplifierChip::set_boost(AmplifierChip& self, Bytes data) {
  const IoStatus status = keep<&Calibration::boost, &Calibration::has_boost>(self, data);
  if (status == IoStatus::ok) self.apply_boost();
  return status;
}
IoStatus AmplifierChip::set_protection(AmplifierChip& self, Bytes data) {
  const IoStatus status = keep<&Calibration::protection, &Calibration::has_protection>(self, data);
  if (status == IoStatus::ok) self.apply_protection();
  return status;
}

template <auto record, IoStatus (*set)(AmplifierChip&, Bytes)>
constexpr NodeProperty AmplifierChip::calibrated(u32 id) {
  return {id,
          [](const AudioNodeBase& node, Writer& out) {
            return out.write(static_cast<const AmplifierChip&>(node).calibration_.*record)
                       ? IoStatus::ok
                       : IoStatus::bad_argument;
          },
          [](AudioNodeBase& node, Bytes data) { return set(static_cast<AmplifierChip&>(node), data); }};
}

// Low-power mode is permanent; a request to leave it is only logged.
IoStatus AmplifierChip::set_low_power(const u32& on) {
  const u8 mode = static_cast<u8>(on);
  const IoStatus status = setState(mode ? kLowPower : kLeaveLowPower);
  if (status == IoStatus::ok && mode) low_power_ = mode;
  return log_node_failure(FailureKind::call, "setState(state)", status);
}

IoStatus AmplifierChip::set_trigger_pin(const u32& pin) {
  IoStatus status = amplifier::enable_pin_input(pin, false);
  if (status != IoStatus::ok)
    return log_node_failure(FailureKind::call, "_enableGPIOInput(gpioId, false)", status);
  status = amplifier::drive_pin_low(pin);
  if (status == IoStatus::ok) trigger_pin_ = pin;
  return log_node_failure(FailureKind::call, "_enableGPIOOutput(gpioId, true, false)", status);
}

constinit const NodeProperties AmplifierChip::kProperties{
    .inherited = &AudioNodeBase::kProperties,
    .own =
        {
            readable_property<&AmplifierChip::is_ready>(200),
            readable_property<&AmplifierChip::bus_ready_flag>(201),
            writable_property<&AmplifierChip::low_power_, &AmplifierChip::set_low_power>(kLowPowerProperty),
            readable_property<&AmplifierChip::programming_state>(203),
            readable_property<&AmplifierChip::programmed_asset_index>(204),
            calibrated<&Calibration::hall_sensor, set_hall_sensor_calibration>(300),
            writable_property<&AmplifierChip::trigger_pin_, &AmplifierChip::set_trigger_pin>(
                kTriggerPinProperty),
            readable_property<&AmplifierChip::channel_enable_bits>(302),
            readable_property<&AmplifierChip::global_enable_bits>(303),
            calibrated<&Calibration::boost, set_boost>(304),
            calibrated<&Calibration::protection, set_protection>(305),
            calibrated<&Calibration::variant_boost,
                       keep<&Calibration::variant_boost, &Calibration::has_variant_boost>>(306),
            calibrated<&Calibration::variant_protection,
                       keep<&Calibration::variant_protection, &Calibration::has_variant_protection>>(307),
            calibrated<&Calibration::variant, set_variant_record>(308),
        },
};

constinit AmplifierChip amplifier_chip;
AUDIO_NODE(l92a, amplifier_chip);
