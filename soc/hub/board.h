// What lies around the always-on processor: its pins, its sequencers and the chips on their buses.
#pragma once
#include "soc/chip.h"
#include "soc/command_bus.h"
#include "soc/hub/bmi284.h"
#include "soc/hub/map.h"
#include "soc/hub/tmp117.h"
#include "soc/pins.h"
#include "soc/sequencer.h"
#include "soc/two_wire_interface.h"

namespace soc {

// Boards differ in the chips that they have. Each socket holds one, or none.
struct HubBoardOptions {
  enum class Inertial { none, bmi284, bmi286 };

  Inertial inertial = Inertial::bmi284;
};

class HubBoard {
 public:
  explicit HubBoard(Chip& chip, const HubBoardOptions& options = {});

  // What its wearer does from now on.
  void wear(std::vector<Wrist::Phase> phases);

  Wrist wrist;
  Pins pins;
  std::deque<Sequencer> sequencers;
  Storage serial_interfaces[map::kSpis];
  TwoWireBus buses[map::kTwoWireBuses];  // of sequencers 3 and 4
  std::deque<TwoWireInterface> bus_interfaces;
  TwoWireBus command_bus_wires;
  CommandBus command_bus;

  Bmi284 bmi284;
  Tmp117 package_temperature, radio_temperature;

 private:
  void add_sequencer(u32 number);
  void connect_trigger(u32 pin, u32 sequencer, u32 line);
  void connect(SpiChip& chip, u32 spi, std::initializer_list<u32> channels);

  Chip& chip_;
  std::deque<SpiLink> links_;
};

}  // namespace soc
