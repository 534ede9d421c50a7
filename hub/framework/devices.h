// Devices of the always-on processor, in addition to those of every image, and settings of the board.
#pragma once
#include <array>
#include <span>

#include "kernel/devices/register_patch.h"
#include "kernel/drivers/mailboxes/mailbox.h"
#include "kernel/drivers/peripherals/dev_command_bus.h"
#include "kernel/drivers/peripherals/dev_pins.h"
#include "kernel/drivers/peripherals/dev_prng.h"
#include "kernel/drivers/peripherals/dev_shim.h"
#include "kernel/drivers/peripherals/dev_uart.h"
#include "kernel/drivers/power/dev_pmgr.h"
#include "kernel/drivers/power/dev_power_domain.h"
#include "kernel/drivers/scm/two_wire_interface.h"

extern Mailbox sensing_inbox, sensing_outbox;
extern Mailbox display_inbox, display_outbox;
extern Mailbox bluetooth_inbox, bluetooth_outbox;

// The power domains share a lock, because they share registers.
extern PowerDomain power_domains[4];
inline PowerDomain& dram_power_domain = power_domains[1];
inline PowerDomain& display_power_domain = power_domains[2];  // powers the display's coprocessor

extern PinController pins;

// Sequencers 0 to 2 have an SPI bus each; sequencers 3 and 4 have an I2C bus each, named "i2cm0" and "i2cm1". The
// firmware drives "i2cm2" without a sequencer.
extern Sequencer sequencers[5];
extern SerialInterface serial_interfaces[3];
extern TwoWireInterface two_wire_interfaces[2];
extern CommandBus command_bus;

extern RegisterWindow power_gate_window;  // the registers that the power domains share
extern RegisterWindow clock_window;
extern RegisterWindow bluetooth_state_window, bluetooth_control_window;
extern RegisterWindow controller_doorbells;  // doorbells of the system management controller

extern const std::span<const RegisterPatch> HMX_register_tunables;

struct ClockSetting {
  u32 device;  // number in the power manager
  u32 offset;  // offset of the register in the clock window
  u32 mask, value;
};
extern const std::span<const ClockSetting> HMX_clock_settings;

struct PinSetting {
  u16 pin;
  u32 configuration;  // see kernel/drivers/peripherals/dev_pins.h
};
std::span<const PinSetting> HMX_gpio_table_get();

// Transfers the data of UARTs and audio. The drivers of these devices switch the shim's power (power_state_manager.h).
extern DmaShim dma_shim;

extern Uart baseband_uart;
extern DmaShimChannel baseband_transmitter, baseband_receiver;
extern const std::array<PinSetting, 2> baseband_pins;  // receive, transmit
extern DmaShimChannel microphone_channel, haptic_channel;
