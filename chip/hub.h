// Blocks of the always-on processor
#pragma once
#include "chip/sense.h"

namespace chip {

constexpr u64 kAlwaysOnWrapperRegistersAddress = 0xF170'0000, kAlwaysOnControlBlockAddress = 0x2'4C00'0000;

// Switches the power and the clocks of the always-on part.
constexpr u64 kAlwaysOnPowerManagerAddress = 0x2'3D20'0000, kAlwaysOnPowerManagerSize = 0xF'6000;
constexpr u64 always_on_power_state(u32 device) { return 0x8'8000 + 8 * device; }
constexpr u64 always_on_power_configuration_address(u32 device) { return 0x9'1000 + 8 * device; }

// Links to other coprocessors. Each link has the same number at both ends.
constexpr MailboxLink kSensingLink{1, kSensingAddressMaps[0].wrapper + kMailboxOffset,
                                   kSensingAddressMaps[0].wrapper + 0x4'8000, 4};
constexpr MailboxLink kDisplayLink{3, kDisplayWrapperAddress + kMailboxOffset,
                                   kDisplayWrapperAddress + 0x4'8000, 4};
constexpr MailboxLink kBluetoothLink{4, 0x2'50B0'4000, 0x2'50B4'8000, 4};

constexpr u64 kAlwaysOnPeripheralsAddress = 0x2'4D00'0000, kBluetoothBlockAddress = 0x2'50B6'0000;
constexpr u64 kSystemControllerDoorbellsAddress = 0x2'3E44'8000;
constexpr MemoryWindow kAlwaysOnStorageWindows[] = {
    {"always-on control", kAlwaysOnPeripheralsAddress, 0x1000},
    {"power gates", kAlwaysOnPeripheralsAddress + 0x1'4000, 0x14},
    {"bluetooth control", kBluetoothBlockAddress + 0x1A0, 56},
    {"bluetooth state", kBluetoothBlockAddress + 0x1D8, 24},
};

// Sequencers 0 to 2 serve an SPI each, 3 and 4 a two-wire bus each. Every sequencer has four interrupt lines.
constexpr u32 kSequencerCount = 5, kSpiCount = 3, kTwoWireBusCount = kSequencerCount - kSpiCount;
constexpr u64 kPinsAddress = kAlwaysOnPeripheralsAddress + 0x8000;
constexpr u64 sequencer(u32 number) { return kAlwaysOnPeripheralsAddress + 0x2'0000 + 0x4000 * u64{number}; }
constexpr u64 serial_interface_address(u32 sequencer) {
  return kAlwaysOnPeripheralsAddress + 0x4'0000 + 0x4000 * u64{sequencer};
}
// Returns the interrupt line with which a sequencer reports finished runs. The line after it reports results that have
// reached their threshold, and the third line reports errors.
constexpr u32 sequencer_interrupt(u32 number) { return 0x1'0040 + 4 * number; }
constexpr u32 serial_interface_interrupt(u32 sequencer) { return sequencer_interrupt(sequencer) + 3; }
constexpr u32 kFirstPinInterrupt = 0x1'002D;

// The two-wire bus that the firmware drives without a sequencer
constexpr u64 kCommandBusAddress = serial_interface_address(5), kCommandBusSize = 0x1000;
constexpr u32 kCommandBusInterrupt = 0x1'0019;

// The always-on processor's part of the DMA shim, and the baseband's UART. The shim transfers the UART's data.
constexpr u64 kAlwaysOnShimAddress = kAlwaysOnPeripheralsAddress + 0x10'0000,
              kAlwaysOnShimControlAddress = kAlwaysOnShimAddress + 0xF'C000;
constexpr u32 kAlwaysOnShimInterrupt = 0x1'0055;  // the first of three lines
constexpr u64 kBasebandUartAddress = serial_interface_address(6);
constexpr u32 kBasebandUartInterrupt = 0x1'0054, kBasebandShimChannel = 0;
constexpr u32 kBasebandUartPowerDevice = 1, kShimPowerDevice = 77;  // devices of the power manager
constexpr u32 kBasebandReceivePin = 64, kBasebandTransmitPin = 65, kBasebandPowerStatePin = 66;

// Audio
constexpr u64 kMicrophoneInterfaceAddress = 0x2'4D11'4000, kMicrophoneInterfaceSize = 0x4000;
constexpr u64 kDecimatorAddress = 0x2'4D06'0000, kDecimatorSize = 0x1000;
constexpr u64 kSerialAudioAddress = 0x2'4D07'0000, kSerialAudioSize = 0x5000;  // two ports
constexpr u64 kKrovMemoryAddress = 0x2'4E00'0000, kKrovMemorySize = 0x100'0000;
constexpr u64 kKrovWrapperAddress = 0x2'4F00'0000, kKrovWrapperSize = 0x1000;
constexpr u32 kKrovInterrupt = 0x1'003E;
constexpr u64 kKrovFifosAddress = 0x2'4D60'0000, kKrovFifosSize = 0x3'0000;
constexpr u64 kSerialFifosAddress = 0x2'4D63'4000, kSerialFifosSize = 0x1'0000;
constexpr u64 kKrovSerialAddress = 0x2'4F10'0000, kKrovSerialRegistersSize = 0x3000;
constexpr u32 kMicrophoneShimChannel = 1, kHapticShimChannel = 2, kHapticFifoSize = 8192;

}  // namespace chip
