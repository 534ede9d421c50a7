// Model of the crown in the second generation: its sensor, a sequencer for it, and the pins that reset the sensor and
// show its power.
#pragma once
#include "soc/chip.h"
#include "soc/pins.h"
#include "soc/sense/display_sync.h"
#include "soc/sense/merva.h"
#include "soc/sequencer.h"

namespace soc {

class Crown {
 public:
  Crown(Chip& chip, Pins& pins);

  void set_power(bool on);
  void hold(bool on);  // presses or releases the crown

  Merva sensor;
  DisplaySync display_sync;
  Sequencer sequencer;

 private:
  void update_sensor() { sensor.set_power(has_power_ && is_reset_released_); }

  Pins& pins_;
  bool has_power_ = false, is_reset_released_ = false;
  RegisterStorage serial_interface_;
  SpiLink link_{sensor};
};

}  // namespace soc
