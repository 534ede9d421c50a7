// Words of endpoint 0, over which host and coprocessor agree on a version, on endpoints and on power states.
#pragma once
#include "common/fields.h"
#include "kernel/protocol/power_state.h"

enum ManagementType : u32 {
  kHello = 1,          // from the host: a request for local power state 33
  kHelloReply = 2,     // host only
  kEchoRequest = 3,    // host only
  kEchoReply = 4,      // coprocessor only
  kEndpointRun = 5,    // host only: start or stop an endpoint
  kLocalPower = 6,     // host only: request for the coprocessor's power state
  kLocalPowerAck = 7,  // coprocessor only
  kEndpointMap = 8,
  kPowerHold = 10,  // host only
  kHostPower = 11,  // the host's own power state; from the coprocessor: its acknowledgement
};

constexpr u32 kManagementVersion = 12;
constexpr u32 kStopEndpoint = 1, kStartEndpoint = 2;

union ManagementWord {
  u64 word = 0;
  Field64<52, 55> type;

  // kHello and kHelloReply; the reply has the chosen version in both
  Field64<0, 15> lowest_version;
  Field64<16, 31> highest_version;
  Field64<32, 51> host_options;

  Field64<0, 31> value;      // kEchoRequest, kEchoReply: any; kEndpointRun: kStart.. or kStopEndpoint
  Field64<0, 31> power;      // a power state as it travels
  Field64<0, 31> release;    // kPowerHold: 0 takes a hold
  Field64<32, 47> endpoint;  // kEndpointRun

  // kEndpointMap: bit b of the map stands for endpoint 32 * map_index + b
  Field64<0, 31> map;
  Field64<32, 37> map_index;
  Bit64<51> last_map;
};

// What the host may do to the coprocessor's start-up: bit 0 of the host options.
constexpr u32 kHostOptionDebug = 1;

// A power state as it travels. States that have no value of their own travel as 0.
constexpr u32 wire_from_power_state(u32 state) {
  switch (state) {
    case KSQ_POWER_SLEEP_UNREACHABLE: return 0x1;
    case KSQ_POWER_SLEEP: return 0x201;
    case KSQ_POWER_DEEP_SLEEP_UNREACHABLE: return 0x3;
    case KSQ_POWER_DEEP_SLEEP: return 0x203;
    case KSQ_POWER_QUIESCED: return 0x10;
    case KSQ_POWER_ON: return 0x20;
    default: return 0x0;
  }
}

constexpr u32 kNoPowerState = 0;  // of a value that means nothing

constexpr u32 power_state_from_wire(u32 value) {
  const bool reachable = value & 0x200;
  switch (value & 0xFF) {
    case 0x00: return KSQ_POWER_OFF;
    case 0x01:
    case 0x02: return reachable ? KSQ_POWER_SLEEP : KSQ_POWER_SLEEP_UNREACHABLE;
    case 0x03: return reachable ? KSQ_POWER_DEEP_SLEEP : KSQ_POWER_DEEP_SLEEP_UNREACHABLE;
    case 0x10: return KSQ_POWER_QUIESCED;
    case 0x20: return KSQ_POWER_ON;
    default: return kNoPowerState;
  }
}
