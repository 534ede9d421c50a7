#include "soc/sense/crown.h"

#include "chip/sense.h"

namespace soc {
namespace {
constexpr u32 kPowerPin = 69, kCrownReleasedPin = 87, kResetPin = 104;
constexpr u32 kFrameTriggerLine = 0;  // number of the sequencer's trigger line for frames
}  // namespace

Crown::Crown(Chip& chip, Pins& pins)
    : sensor(chip),
      display_sync(chip, chip::kDisplaySyncInterrupt),
      sequencer(chip,
                {chip::kCrownSequencerInterrupt, chip::kCrownSequencerInterrupt + 2,
                 chip::kCrownSequencerInterrupt + 4},
                &serial_interface_),
      pins_(pins) {
  chip.core.add_device(chip::kCrownSerialInterfaceAddress, 0x100, serial_interface_);
  chip.core.add_device(chip::kCrownSequencerAddress, Sequencer::kRegisterWindowSize, sequencer);
  chip.core.add_device(chip::kDisplaySyncAddress, chip::kDisplaySyncSize, display_sync);
  sequencer.connect(link_);
  sequencer.timer_rate = 32768;
  sensor.frame_is_ready = [this](bool level) { sequencer.set_trigger(kFrameTriggerLine, level); };
  pins.names[kPowerPin] = "crown_power";
  pins.names[kCrownReleasedPin] = "crown_released";
  pins.names[kResetPin] = "crown_reset";
  // The reset pin is already an output when the firmware starts, so the firmware only sets its level.
  pins.set(sizeof(u32) * kResetPin, Pins::kDrivenLowValue);
  pins.output(kResetPin) = [this](bool level) {
    is_reset_released_ = level;
    update_sensor();
  };
  set_power(true);
  hold(false);
}

void Crown::set_power(bool on) {
  pins_.drive(kPowerPin, on);
  has_power_ = on;
  update_sensor();
}
void Crown::hold(bool on) { pins_.drive(kCrownReleasedPin, !on); }

}  // namespace soc
