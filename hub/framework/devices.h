// The always-on processor's devices, besides those that every image has, and the settings of its board.
#pragma once
#include <span>

#include "kernel/devices/dev_command_bus.h"
#include "kernel/devices/dev_pmgr.h"
#include "kernel/devices/dev_power_domain.h"
#include "kernel/devices/dev_prng.h"
#include "kernel/devices/mailbox.h"
#include "kernel/devices/register_patch.h"

extern Mailbox sensing_inbox, sensing_outbox;
extern Mailbox display_inbox, display_outbox;
extern Mailbox bluetooth_inbox, bluetooth_outbox;

// Each is powered by the one before it.
extern PowerDomain power_domains[4];
inline PowerDomain& dram_power_domain = power_domains[1];
inline PowerDomain& display_power_domain = power_domains[2];  // of the display's coprocessor

extern CommandBus command_bus;

extern RegisterWindow power_gate_window;  // behind the register that the power domains share
extern RegisterWindow clock_window;
extern RegisterWindow bluetooth_state_window, bluetooth_control_window;

extern const std::span<const RegisterPatch> HMX_register_tunables;

struct ClockSetting {
  u32 device;  // of the power manager
  u32 offset;  // in the clock window
  u32 mask, value;
};
extern const std::span<const ClockSetting> HMX_clock_settings;
