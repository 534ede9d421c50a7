// Messages between the firmware and the device behind the second sensing coprocessor. The firmware forwards requests of
// the host with the number of the requested report as the opcode. This file defines the opcodes of all other messages.
#pragma once
#include "common/types.h"

constexpr u32 kForwardedMessageSize = 840;  // size of each forwarded request, and also of its answer

enum BridgeMessage : u8 {
  kDialReport = 95,  // forwarded to the host unchanged
  kStateQuery = 111,
  kReadCalibration = 127,
  kWriteCalibration = 143,
  kPeerStatistics = 159,
  kBridgeStatistics = 175,
  kDetentCommand = 191,  // a command for the always-on processor
  kShortReport = 207,
  kSampleReport = 223,
  kTraceReport = 239,
  kRotationReport = 255,
};

struct [[gnu::packed]] wqn_cal_msg {
  u32 status;
  u16 selector;
  u8 data[40];
  u32 length;
  u16 reserved;
};
static_assert(sizeof(wqn_cal_msg) == 52);

// BridgeCounterLayout and BridgeExchangeStatistics describe two reports of the bridged device into which the firmware
// inserts its own counters: the report's number (`id`) and the positions of the counters. BridgeCounterLayout has two
// positions: one for the first member of BridgeCounters, and one for the others.
struct [[gnu::packed]] BridgeCounterLayout {
  static constexpr u8 id = 0xA0;
  static constexpr u32 first = 15, others = 23;
};
struct [[gnu::packed]] BridgeExchangeStatistics {
  static constexpr u8 id = 0xA1;
  static constexpr u32 offset = 97;
  u64 longest_exchange;  // in microseconds
  u32 exchanges;
};
