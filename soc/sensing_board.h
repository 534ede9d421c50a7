// What lies around a sensing coprocessor.
#pragma once
#include "soc/chip.h"
#include "soc/power_gates.h"
#include "soc/sensing_map.h"

namespace soc {

struct SensingBoard {
  static ChipOptions chip_options(const map::Sensing& map) {
    return {.wrapper = map.wrapper,
            .control_block = map.control_block,
            .power_manager = map.power_manager,
            .power_manager_size = map.power_manager_size,
            .power_states = {{0x8'C000, 0x8'C060}},
            .links = {map::kSensingManagementLink},
            .windows = {std::begin(map.settings), std::end(map.settings)}};
  }

  SensingBoard(Chip& chip, const map::Sensing& map) {
    chip.core.add_device(map.power_gates, map::kPowerGatesSize, gates);
    chip.core.add_device(map::kPoweredDomains, 4, gates.powered);
  }

  PowerGates gates{{{0x1, 0x1}, {0x2000, 0x2}}};
};

}  // namespace soc
