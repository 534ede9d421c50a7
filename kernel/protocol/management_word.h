// Messages of endpoint 0, with which host and coprocessor negotiate the version, the endpoints and the power states.
// After its start, the coprocessor waits for each of the host's messages without a time limit. If it sends no kHello,
// the loader may not have set the mailbox's address: see PatchTag in image_information.h.
//
//   coprocessor                                   host
//     kHello                                   -->
//                                              <-- kHelloReply
//     kEndpointMap: endpoints that exist       -->
//                                              <-- kEndpointMap: endpoints to start
//     ...until the coprocessor has sent a kEndpointMap with `last_map`, and the host has answered it
//     kLocalPowerAck: on                       -->
//                                              <-- kHostPower: on
//     kHostPower: on                           -->
//
// The host's kEndpointMap must repeat `map_index` and `last_map` of the coprocessor's. It must start all endpoints of
// the system (system_endpoints.h). Endpoints 1, 2 and 4 may request memory (buffer_word.h), and endpoint 4 announces
// its channels (ioreport_format.h). The coprocessor waits for the host's answers before it sends kLocalPowerAck and
// kHostPower.
//
// To let the coprocessor sleep, the host sends kLocalPower. Once it has received kLocalPowerAck with the new state, it
// may switch the core off. To wake the coprocessor, the host starts the core again. However, the core of some images
// stays on in KSQ_POWER_SLEEP; then the host sends kLocalPower: on instead. In both cases, the messages above are
// repeated, except those with kHostPower. power_state.h shows what else is lost.
//
// KSQ_POWER_QUIESCED is not a sleep: the core must stay on, and kLocalPower: on ends the state. After KSQ_POWER_OFF,
// the image has to be loaded again.
//
// The host sends kHostPower only if its own state has changed. If the coprocessor receives the same state twice, an
// unknown type or another version, it stops.
#pragma once
#include "common/fields.h"
#include "kernel/protocol/power_state.h"

enum ManagementMessageType : u32 {
  kHello = 1,        // from the host: requests the power state "on"; from the coprocessor: offers versions
  kHelloReply = 2,   // only from the host: selects one of the versions
  kEchoRequest = 3,  // only from the host
  kEchoReply = 4,    // only from the coprocessor
  kStartOrStopEndpoint = 5,  // only from the host: starts or stops an endpoint
  kLocalPower = 6,           // only from the host: requests a power state of the coprocessor
  kLocalPowerAck = 7,        // only from the coprocessor
  kEndpointMap = 8,
  kPowerHold = 10,  // only from the host
  kHostPower = 11,  // the host's own power state, or the coprocessor's acknowledgement of it
};

constexpr u32 kManagementVersion = 12;
constexpr u32 kStopEndpointAction = 1, kStartEndpointAction = 2;

union ManagementWord {
  u64 word = 0;
  Field64<52, 55> type;

  // kHello and kHelloReply; the reply contains the selected version in both fields
  Field64<0, 15> lowest_version;
  Field64<16, 31> highest_version;
  Field64<32, 51> host_options;

  // kEchoRequest and kEchoReply: any value. kStartOrStopEndpoint: kStartEndpointAction or kStopEndpointAction.
  Field64<0, 31> value;
  Field64<0, 31> power;  // a power state in its message format
  // kPowerHold: 0 takes a power hold, which prevents the coprocessor from idling; other values release one.
  Field64<0, 31> release;
  Field64<32, 47> endpoint;  // for kStartOrStopEndpoint

  // kEndpointMap: bit b of the map represents endpoint 32 * map_index + b
  Field64<0, 31> map;
  Field64<32, 37> map_index;
  Bit64<51> last_map;
};

// Bit 0 of the host options: the host may debug the coprocessor's start-up.
constexpr u32 kHostOptionDebugBit = 1;

// The message format of power states: one of these values and, for the sleep states, kReachableFlag if crash logs can
// still be exchanged.
enum PowerStateCode : u32 {
  kPowerOffCode = 0x00,
  kSleepCode = 0x01,
  kHostSleepCode = 0x02,  // means the same; only hosts send it
  kDeepSleepCode = 0x03,
  kQuiescedCode = 0x10,
  kPowerOnCode = 0x20,
  kReachableFlag = 0x200,
};

// Converts a power state to its message format. States without a value become 0.
constexpr u32 power_state_to_wire(u32 state) {
  switch (state) {
    case KSQ_POWER_SLEEP_UNREACHABLE: return kSleepCode;
    case KSQ_POWER_SLEEP: return kSleepCode | kReachableFlag;
    case KSQ_POWER_DEEP_SLEEP_UNREACHABLE: return kDeepSleepCode;
    case KSQ_POWER_DEEP_SLEEP: return kDeepSleepCode | kReachableFlag;
    case KSQ_POWER_QUIESCED: return kQuiescedCode;
    case KSQ_POWER_ON: return kPowerOnCode;
    default: return kPowerOffCode;
  }
}

constexpr u32 kNoPowerState = 0;  // result for invalid values

constexpr u32 power_state_from_wire(u32 value) {
  const bool reachable = value & kReachableFlag;
  switch (value & 0xFF) {
    case kPowerOffCode: return KSQ_POWER_OFF;
    case kSleepCode:
    case kHostSleepCode: return reachable ? KSQ_POWER_SLEEP : KSQ_POWER_SLEEP_UNREACHABLE;
    case kDeepSleepCode: return reachable ? KSQ_POWER_DEEP_SLEEP : KSQ_POWER_DEEP_SLEEP_UNREACHABLE;
    case kQuiescedCode: return KSQ_POWER_QUIESCED;
    case kPowerOnCode: return KSQ_POWER_ON;
    default: return kNoPowerState;
  }
}
