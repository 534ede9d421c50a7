// Switches the power domains of the display's hardware. They are listed in the configuration of the display's service:
//
//   "power-gates"             the device of the built-in display, then that of an external one
//   "power-node-split"        if not 0, each display has its own list of devices instead:
//   "power-gates-disp0"       the devices of the built-in display
//   "power-gates-len-disp0"   the number of these devices
#pragma once
#include <optional>

#include "common/io_status.h"

void register_power_manager_callback();
// Returns an error if the power manager's service is not available yet.
IoStatus set_display_power_gates(bool on);
bool was_display_powered_at_start();  // returns whether the display had power before this image switched it on

// Returns the entry for this display in a list of the configuration that contains devices or clocks of the power
// manager. The first entry is for the built-in display, the second for an external one. Returns nothing if the list is
// too short.
std::optional<u32> find_device_of_this_display(const char* list_key);

// Writes the key of a configuration list to `key`, depending on whether this display is built in or external. `kind` is
// 0 for the list of devices, 1 for their number, and 2 for the devices of the second power stage ("stg2").
constexpr std::size_t kPowerGateKeySize = 32;
void power_gate_key(u32 kind, char (&key)[kPowerGateKeySize]);
