// Messages between the two sensing coprocessors.
#pragma once
#include "common/fields.h"

// Control words in the small mailboxes.
enum CoprocessorCommand : u8 {
  kStartLink = 1,
  // Address of the ring that the sender of this command writes. The command kSenderRingLength follows.
  kSenderRingAddress = 2,
  kSenderRingLength = 3,
  kReceiverRingAddress = 4,
  kReceiverRingLength = 5,
  kRingsReady = 6,  // sent by the other processor; this processor confirms it with the same command
  kRegisterEndpoint = 7,
  kEndpointRegistered = 8,
  kMessageReady = 9,  // a message was written to an empty ring
};
union CoprocessorControlWord {
  u32 word = 0;
  Field32<0, 7> command;
  Field32<8, 31> argument;  // addresses without the high bits that are common to the whole memory
  Field32<8, 15> endpoint;
};
constexpr CoprocessorControlWord coprocessor_control_word(CoprocessorCommand command, u32 argument = 0) {
  return {.word = command | argument << 8};
}
constexpr u32 kOutgoingRingSize = 1152, kIncomingRingSize = 2176, kMaxCoprocessorMessageSize = 1024;

enum CoprocessorEndpoint : u8 {
  kCoprocessorControl,
  // In the first generation, a device whose reports the firmware forwards to the host (sense/coprocessor/bridge); in
  // the second one, the kelsund chip.
  kCoprocessorDevice,
  kCoprocessorCrash,
  kCoprocessorEndpointCount
};

struct wqn_comm_pkt_header {
  u8 version = 1;
  u8 size = sizeof(wqn_comm_pkt_header);
  u8 reserved = 0;
  u8 endpoint;
  u8 opcode;
  u8 detail = 0;
  u16 sequence;  // sequence number, counted separately for each endpoint and direction
  u32 length;    // size of the payload
};
static_assert(sizeof(wqn_comm_pkt_header) == 12);

enum ControlMessage : u8 {
  kSwitchOff = 0,    // announces the switch-off; the second coprocessor confirms it with the same message
  kVersionText = 1,  // the second coprocessor's version; without text: requests the version
};

enum CrashMessage : u8 {
  kCrashText = 0,     // from the second coprocessor: the message of its crash
  kCrashRequest = 1,  // to the second coprocessor: causes a crash; the payload byte selects the kind
};
