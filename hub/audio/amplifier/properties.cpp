// What the host sees and sets of the amplifier.
#include "hub/audio/amplifier/chip.h"
#include "hub/audio/amplifier/registers.h"
#include "hub/audio/failure.h"

void AmplifierChip::calibrate() {
  if (!is_ready_) return;
  ignore(calibration_.configureBoostCoefficients());
  if (power_.is_top_on() && (calibration_.has_protection || calibration_.is_variant()))
    ignore(calibration_.configureAmpBPEOverRide());
}

IoStatus AmplifierChip::set_hall_sensor(AmplifierChip& self, Bytes data) {
  const IoStatus status = self.calibration_.take_hall_sensor(data);
  return status == IoStatus::ok && self.is_ready_ && self.power_.is_top_on()
             ? self.calibration_.configureHallSensorCtrl()
             : status;
}
IoStatus AmplifierChip::set_variant(AmplifierChip& self, Bytes data) {
  const IoStatus status = self.calibration_.take_variant(data);
  if (status == IoStatus::ok) self.calibrate();
  return status;
}

// The host may send more than the record.
template <auto record, auto has_record>
IoStatus AmplifierChip::keep(AmplifierChip& self, Bytes data) {
  auto& kept = self.calibration_.*record;
  constexpr bool kIsBoost = std::is_same_v<std::remove_reference_t<decltype(kept)>, AmplifierBoost>;
  if (data.size() < sizeof kept)
    return node_failure(Failed::condition,
                        kIsBoost ? "inPropertyDataSize >= sizeof(CS35L92BoostConfig)"
                                 : "inPropertyDataSize >= sizeof(CS35L92AmpBPEConfig)",
                        IoStatus::bad_argument);
  std::memcpy(&kept, data.data(), sizeof kept);
  self.calibration_.*has_record = true;
  return IoStatus::ok;
}
template <auto record, auto has_record>
IoStatus AmplifierChip::keep_and_tell(AmplifierChip& self, Bytes data) {
  const IoStatus status = keep<record, has_record>(self, data);
  if (status == IoStatus::ok) self.calibrate();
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

IoStatus AmplifierChip::setLowPower(const u32& on) {
  const bool is_on = on & 0xFF;
  const IoStatus status = setState(is_on ? kLowPower : kNoLowPower);
  if (status == IoStatus::ok) is_low_power_ |= is_on;
  return status;
}

IoStatus AmplifierChip::setTriggerPin(const u32& pin) {
  constexpr u32 kPins = 8, kHighToo = 0x1'0001;
  if (pin - 1 >= kPins)
    return node_failure(Failed::condition, "(inGpioId > 0) && (inGpioId <= kCS35L92GPIOCount)",
                        IoStatus::bad_argument);
  const u32 bit = 1 << (pin - 1);
  IoStatus status = amplifier::change(amplifier::kPinInputs, bit, 0);
  if (status == IoStatus::ok) status = amplifier::change(amplifier::kPinOutputs, kHighToo * bit, bit);
  if (status == IoStatus::ok) trigger_pin_ = pin;
  return node_failure(Failed::call, "_enableGPIOOutput(gpioId, true, false)", status);
}

using Calibration = AmplifierCalibration;
constinit const NodeProperties AmplifierChip::kProperties{
    .inherited = &AudioNodeBase::kProperties,
    .own =
        {
            readable<&AmplifierChip::ready>(200),
            readable<&AmplifierChip::ready>(201),
            writable<&AmplifierChip::is_low_power_, &AmplifierChip::setLowPower>(kLowPowerMode),
            readable<&AmplifierChip::programming_state>(203),
            readable<&AmplifierChip::programming_index>(204),
            calibrated<&Calibration::hall_sensor, set_hall_sensor>(300),
            writable<&AmplifierChip::trigger_pin_, &AmplifierChip::setTriggerPin>(kTriggerOutput),
            readable<&AmplifierChip::channel_enable>(302),
            readable<&AmplifierChip::global_enable>(303),
            calibrated<&Calibration::boost, keep_and_tell<&Calibration::boost, &Calibration::has_boost>>(304),
            calibrated<&Calibration::protection,
                       keep_and_tell<&Calibration::protection, &Calibration::has_protection>>(305),
            calibrated<&Calibration::variant_boost,
                       keep<&Calibration::variant_boost, &Calibration::has_variant_boost>>(306),
            calibrated<&Calibration::variant_protection,
                       keep<&Calibration::variant_protection, &Calibration::has_variant_protection>>(307),
            calibrated<&Calibration::variant, set_variant>(308),
        },
};

constinit AmplifierChip amplifier_chip;
AUDIO_NODE(l92a, amplifier_chip);
