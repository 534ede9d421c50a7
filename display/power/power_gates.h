// The power domains that the display's hardware is in. Which they are, the configuration of the display's service says:
//
//   "power-gates"                              this display's device, and then that of an external one
//   "power-node-split"                         other than 0: there are several, in lists of their own:
//   "power-gates-disp0", "power-gates-len-disp0"    the devices, and how many
#pragma once
#include <optional>

#include "common/io_status.h"

void watch_power_manager();
IoStatus set_display_power_gates(bool on);  // waits for the power manager's service
bool had_display_power();                   // before anybody here has switched it

// This display's one in a list of the power manager's devices or clocks: first the built-in display's, then that of an
// external one. Nothing: the list lacks it.
std::optional<u32> find_own_device(const char* list_key);

// The key of a list for this display's role: 0 the devices, 1 their number, 2 those of the second stage.
constexpr std::size_t kPowerGateKeySize = 32;
void power_gate_key(u32 kind, char (&key)[kPowerGateKeySize]);
