// Registers of the link to the panel. Registers that are only written once are defined by their offset, the others also
// by their fields.
#pragma once
#include "common/fields.h"

enum DsiHostOffset : u32 {
  kDsiPower = 0x04,
  kDsiClocks = 0x08,
  kDsiChannel = 0x0C,
  kDsiPixelFormat = 0x10,
  kDsiSignalPolarities = 0x14,
  kDsiLowPowerCommands = 0x18,
  kDsiPacketSettings = 0x2C,
  kDsiMode = 0x34,
  kDsiVideo = 0x38,
  kDsiLineSize = 0x3C,
  kDsiSyncTime = 0x48,
  kDsiBackPorchTime = 0x4C,
  kDsiLineTime = 0x50,
  kDsiSyncLines = 0x54,
  kDsiBackPorchLines = 0x58,
  kDsiFrontPorchLines = 0x5C,
  kDsiActiveLines = 0x60,
  kDsiCommandSize = 0x64,
  kDsiCommandMode = 0x68,
  kDsiHeader = 0x6C,
  kDsiPayload = 0x70,
  kDsiHighSpeedReadTimeout = 0x7C,
  kDsiLowPowerReadTimeout = 0x80,
  kDsiHighSpeedWriteTimeout = 0x84,
  kDsiLowPowerWriteTimeout = 0x88,
  kDsiTurnaroundTimeout = 0x8C,
  kDsi3D = 0x90,
  kDsiClockLane = 0x94,
  kDsiClockLaneTiming = 0x98,
  kDsiDataLaneTiming = 0x9C,
  kDsiPhyPower = 0xA0,
  kDsiLanes = 0xA4,
  kDsiPhyStatus = 0xB0,
  kDsiStatus0 = 0xBC,
  kDsiStatus1 = 0xC0,
  kDsiInterruptMask0 = 0xC4,
  kDsiInterruptMask1 = 0xC8,
  kDsiRegistersSize = 0x124,
};

enum DsiPhyOffset : u32 {
  kPhyLocked = 0x04,
  kPhyLaneMap = 0x08,
  kPhyPixelFormat = 0x0C,
  kPhyRetune = 0x24,
  kPhyStartControl = 0x34,
  kPhyPll = 0x38,
  kPhyDividers = 0x54,
  kPhyRegistersSize = 0x70,
};

// The start value of the PLL has seven bits. The lower six are stored from bit 4 on, and the highest one in bit 11.
struct PllStartValue {
  static constexpr u32 kMask = 0xBF0;
  static constexpr u32 word(u32 value) { return (value & 0x3F) << 4 | (value >> 6 & 1) << 11; }
  static constexpr u32 value(u32 word) { return (word >> 4 & 0x3F) | (word >> 11 & 1) << 6; }
};

union DsiPacketHeader {
  static constexpr u32 offset = kDsiHeader;
  u32 word = 0;
  Field32<0, 5> type;
  Field32<8, 15> first;
  Field32<16, 23> second;
};

union DsiCommandStatus {
  static constexpr u32 offset = 0x74;
  u32 word = 0;
  Bit32<0> has_sent_commands;
  Bit32<2> has_sent_payload;
  Bit32<4> has_no_answer;
  Bit32<6> is_reading;
};

union DsiStatus {  // second status register
  static constexpr u32 offset = kDsiStatus1;
  u32 word = 0;
  Field32<0, 1> timeouts;
  Field32<2, 12> errors;
  Field32<0, 12> command_done;
  Bit32<18> is_frame_idle;
};

union DsiModeRegister {
  static constexpr u32 offset = kDsiMode;
  u32 word = 0;
  Bit32<0> is_command_mode;
};

union DsiClockLane {
  static constexpr u32 offset = kDsiClockLane;
  u32 word = 0;
  Bit32<0> runs;
  Bit32<1> is_automatic;
};

union DsiCommandSettings {
  static constexpr u32 offset = kDsiCommandMode;
  u32 word = 0;
  Bit32<19> is_slow_for_pictures;
};

// Test pins of the lanes, through which the registers of the lanes are set
union DsiTestControl {
  static constexpr u32 offset = 0xB4;
  u32 word = 0;
  Bit32<0> clear;
  Bit32<1> clock;
};
union DsiTestData {
  static constexpr u32 offset = 0xB8;
  u32 word = 0;
  Field32<0, 7> in;
  Field32<8, 15> out;
  Bit32<16> is_address;
};

union PhyPll {
  static constexpr u32 offset = kPhyPll;
  u32 word = 0;
  Field32<0, 3> n;
  Field32<4, 13> m_low;
  Bit32<14> p_low;
  Field32<15, 18> field3;
  Field32<19, 24> field2;
  Field32<25, 26> field1;
  Field32<27, 28> field0;
  Field32<29, 30> m_high;
  Bit32<31> p_high;

  void set_dividers(u32 new_n, u32 new_m, u32 new_p) {
    n = new_n;
    m_low = new_m;
    m_high = new_m >> 10;
    p_low = new_p;
    p_high = new_p >> 1;
  }
  bool is_configured() const { return word & 0xE000'7FFF; }
};

// The queue that writes the registers of the link's host controller instead of this core
union DsiQueueEnable {
  static constexpr u32 offset = 0x10;
  u32 word = 0;
};
union DsiQueueInput {  // first an address, then a value
  static constexpr u32 offset = 0x14;
  u32 word = 0;
};
union DsiQueueCommitRequest {
  static constexpr u32 offset = 0x18;
  u32 word = 0;
};
union DsiQueueExitRequest {
  static constexpr u32 offset = 0x1C;
  u32 word = 0;
};
union DsiQueueState {
  static constexpr u32 offset = 0x38;
  u32 word = 0;
};
template <u32 place>
union DsiQueueEvents {
  static constexpr u32 offset = place;
  u32 word = 0;
  Bit32<0> committed;
  Bit32<6> exited;
};
using DsiQueueStatus = DsiQueueEvents<0x44>;  // written back to clear the events
using DsiQueueMask = DsiQueueEvents<0x48>;
