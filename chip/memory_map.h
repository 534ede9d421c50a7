// Addresses, interrupt lines and identifiers of the hardware, for the firmware's device lists, the models in soc/ and
// the tests. What the hardware's documents leave open is chosen here. To support another chip, change the values in
// this folder.
#pragma once
#include "common/types.h"

namespace chip {

// Returns the content of a core's identification register (MIDR). `type` is the core's type, 2 to 14
// (kernel/core/cpu.h), which serves as the part number. The implementer code is 0, which is reserved for software.
constexpr u32 core_identification(u32 type) { return 0x000F'0000 | type << 4; }
constexpr u32 kCoreType = 10;  // default type of the simulated core; the kernel has special settings for it

// Start of a coprocessor image's memory, and of the memory that the host shares with it. Both are at higher addresses
// than all registers, and within the mailbox's 44-bit addresses.
constexpr u64 kRamAddress = 0x8'0000'0000, kHostRamAddress = 0x9'0000'0000;

// The display coprocessor's own blocks
constexpr u64 kDisplayWrapperAddress = 0x2'18C0'0000, kWrapperSize = 0x58008;
constexpr u64 kDisplayControlBlockAddress = 0x2'1880'0000, kControlBlockSize = 0x40'0000;
constexpr u64 kPowerManagerAddress = 0xF180'0000, kPowerManagerSize = 0x12'0000;

// Blocks inside each coprocessor's wrapper, as offsets
constexpr u64 kMailboxOffset = 0x4000, kMailboxHostSideOffset = 0x8000, kMailboxSize = 0x4000;

// A link to another coprocessor. Its number is that of its mailbox in the wrapper. From the display coprocessor, link
// 2, which the firmware opens first, leads to the system management controller, and link 3 to the always-on processor.
struct MailboxLink {
  u32 index;
  u64 peer;  // the mailbox block of the peer
  u64 doorbell;
  u32 doorbell_bit;

  // Returns the address of the registers that serve this link in the peer's block.
  constexpr u64 peer_window_address() const { return peer + (u64{index} << 14) + 0x4000; }
};
constexpr MailboxLink kManagementLink{2, 0xF150'4000, 0xF152'4000, 1};
constexpr MailboxLink kAlwaysOnLink{3, 0xF170'4000, 0xF174'8000, 4};

// Registers that the display coprocessor's firmware only writes and reads back
struct MemoryWindow {
  const char* name;
  u64 address, size;
};
constexpr MemoryWindow kDisplayMemoryWindows[] = {
    {"power hook", 0xF120'0000, 0x4},       {"power control", 0xF130'0000, 0xC6C},
    {"comms", 0xF124'0000, 0x48},           {"wake timer", 0xF128'0000, 0xC},
    {"panel control", 0x2'1874'4000, 0x4C}, {"underrun trigger", 0x2'1871'8000, 0x1000},
};

// Interrupt lines: the upper half is the type of the line, the lower half its number. The interrupt controller cannot
// mask lines of type 4.
constexpr u32 kTimerInterrupt = 0x7'0000;
// Lines of type 4 belong to the mailboxes: first to the inbox and the outbox of the host's mailbox, then to the links.
constexpr u32 kInboxInterrupt = 0x4'0000, kInboxOverflowInterrupt = 0x4'0001,
              kInboxUnderflowInterrupt = 0x4'0002;
constexpr u32 kOutboxNotFullInterrupt = 0x4'0003, kOutboxOverflowInterrupt = 0x4'0004,
              kOutboxUnderflowInterrupt = 0x4'0005;
constexpr u32 link_interrupt(u32 index) { return 0x4'0005 + index; }  // links 1 to 4
// The peer raises this line when a full link has room again. The numbers from 0x60 on are not used by other blocks.
constexpr u32 link_space_interrupt(u32 index) { return 0x1'0060 + index; }

}  // namespace chip
