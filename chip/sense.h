// Blocks of the sensing coprocessors, for both generations of chips
#pragma once
#include "chip/memory_map.h"

namespace chip {

// Most blocks of the second generation have addresses that are 0x800'0000 higher than those of the first.
struct SensingAddressMap {
  u64 wrapper, control_block;
  u64 power_manager, power_manager_size;
  u64 power_gates;  // registers that the power domains share
  u64 dock;         // the block with the FIFO that connects the firmware with the host
  u64 dma, dma_size;
  u32 dma_interrupt, dma_channels;
  u64 sequencer, serial_interface;  // for the touch controller and the optical front ends
  // The sequencer's interrupt line for finished runs. The line for results that have reached their threshold is higher
  // by two, the line for errors by four.
  u32 sequencer_interrupt;
  u64 coprocessor;        // the block of the second sensing coprocessor
  u64 coprocessor_power;  // the register that switches its power
  u32 coprocessor_interrupt_line;
  u32 watchdog_interrupt;
  MemoryWindow settings;  // registers of the always-on block that the firmware writes when it starts
};
constexpr SensingAddressMap kSensingAddressMaps[] = {
    {0x2'4440'0000,
     0x2'4400'0000,
     0x2'3D20'0000,
     0xA'0000,
     0x2'4501'1000,
     0x2'4508'0000,
     0x2'4510'0000,
     0x280,
     0x1'0034,
     4,
     0x2'4502'4000,
     0x2'4503'4000,
     0x1'0019,
     0x2'4681'0000,
     0x2'3D28'C028,
     0x1'002B,
     0x1'002A,
     {"always-on block", 0x2'4500'0000, 0x1'1000}},
    {0x2'4C40'0000,
     0x2'4C00'0000,
     0x2'3D28'0000,
     0x5'0000,
     0x2'4D01'8000,
     0x2'4D08'0000,
     0x2'4D20'0000,
     0x1000,
     0x1'0032,
     15,
     0x2'4D02'8000,
     0x2'4D04'8000,
     0x1'0009,
     0x2'4D33'0000,
     0x2'3D28'01A0,
     0x1'002C,
     0x1'0015,
     {"always-on block", 0x2'4D00'0000, 0x1000}},
};
// Only in the second generation: a sequencer for the crown, and the signal of each display frame, at which the firmware
// reports the crown's turns
constexpr u64 kCrownSequencerAddress = 0x2'4D02'4000, kCrownSerialInterfaceAddress = 0x2'4D04'4000;
constexpr u32 kCrownSequencerInterrupt = 0x1'0003;
constexpr u64 kDisplaySyncAddress = 0x2'4D01'8004, kDisplaySyncSize = 8;
constexpr u32 kDisplaySyncInterrupt = 0x1'0017;
constexpr u64 kSyncClockAddress = 0x2'4D07'8000,
              kSyncClockRegistersSize = 0x28;  // followed by the timer of the watchdog
constexpr u64 kPowerGatesSize = 0x2C;
constexpr u64 kDockSize = 0x1'4000;
constexpr u64 kDockFifoOffset = 0x2'8000,
              kDockFifoSize = 0x1'0000;  // kDockFifoOffset is an offset in the dock's block
constexpr u32 kDockInterrupt = 0x1'0035, kDockInstanceIndex = 2;
constexpr u64 kSensingPinsAddress = 0x2'4D00'8000;  // the pins of the always-on block
constexpr u32 kSensingPinInterrupt = 0x1'002D;
// Returns the address of the watchdog's timer. Its distance from the block `dock` is the same in both generations.
constexpr u64 watchdog_timer_address(const SensingAddressMap& map) { return map.dock - 0x8'0000 + 0x7'8028; }
constexpr u64 kPoweredDomainsRegister = 0x2'3D2C'0018;  // the register that tells which power domains are on
// The sensing coprocessor's link to the system management controller. Its registers are next to those of the display's
// link.
constexpr MailboxLink kSensingManagementLink{1, 0xF150'4000, 0xF152'4000, 0};

}  // namespace chip
