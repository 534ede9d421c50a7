// What lies around the always-on processor: its pins, its sequencers and the chips on their buses.
#pragma once
#include "soc/chip.h"
#include "soc/command_bus.h"
#include "soc/hub/map.h"
#include "soc/hub/tmp117.h"
#include "soc/pins.h"
#include "soc/sequencer.h"
#include "soc/two_wire_interface.h"

namespace soc {

struct HubBoard {
  explicit HubBoard(Chip& chip)
      : pins(chip, map::kFirstPinLine),
        command_bus(chip, command_bus_wires, map::kCommandBusLine),
        package_temperature(chip),
        radio_temperature(chip) {
    chip.core.add_device(map::kPins, Pins::kSize, pins);
    for (u32 number = 0; number < map::kSequencers; ++number) add_sequencer(chip, number);
    chip.core.add_device(map::kCommandBus, map::kCommandBusSize, command_bus);
    buses[1].connect(0x4A, package_temperature);
    buses[1].connect(0x48, radio_temperature);
  }

  Pins pins;
  std::deque<Sequencer> sequencers;
  Storage serial_interfaces[map::kSpis];
  TwoWireBus buses[map::kTwoWireBuses];  // of sequencers 3 and 4
  std::deque<TwoWireInterface> bus_interfaces;
  TwoWireBus command_bus_wires;
  CommandBus command_bus;

  Tmp117 package_temperature, radio_temperature;

 private:
  void add_sequencer(Chip& chip, u32 number) {
    const u32 line = map::sequencer_line(number);
    const bool has_spi = number < map::kSpis;
    Storage* interface = has_spi ? &serial_interfaces[number] : nullptr;
    Sequencer& sequencer =
        sequencers.emplace_back(chip, Sequencer::Lines{line, line + 1, line + 2}, interface);
    if (!has_spi) {
      TwoWireBus& bus = buses[number - map::kSpis];
      interface = &bus_interfaces.emplace_back(chip, map::serial_interface_line(number), bus);
      sequencer.connect(bus_interfaces.back());
    }
    chip.core.add_device(map::sequencer(number), Sequencer::kSize, sequencer);
    chip.core.add_device(map::serial_interface(number), TwoWireInterface::kSize, *interface);
  }
};

}  // namespace soc
