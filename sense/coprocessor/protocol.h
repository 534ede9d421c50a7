// What the two sensing coprocessors say to each other.
#pragma once
#include "common/fields.h"

// Control words, through the small mailboxes.
enum CoprocessorCommand : u8 {
  kStartLink = 1,
  kOurRing = 2,  // that we write: its address and its size follow
  kOurRingSize = 3,
  kTheirRing = 4,
  kTheirRingSize = 5,
  kRingsAreReady = 6,  // and as the answer
  kRegisterEndpoint = 7,
  kEndpointIsRegistered = 8,
  kMessageIsReady = 9,  // in a ring that was empty
};
union CoprocessorWord {
  u32 word = 0;
  Field32<0, 7> command;
  Field32<8, 31> argument;  // addresses without what all of our memory has in common
  Field32<8, 15> endpoint;
};
constexpr CoprocessorWord coprocessor_word(CoprocessorCommand command, u32 argument = 0) {
  return {.word = command | argument << 8};
}
constexpr u32 kOurRingBytes = 1152, kTheirRingBytes = 2176, kLongestCoprocessorFrame = 1024;

enum CoprocessorEndpoint : u8 {
  kCoprocessorControl,
  kCoprocessorDevice,  // the first generation bridges a device, the second one streams another's samples
  kCoprocessorCrash,
  kCoprocessorEndpoints
};

struct wqn_comm_pkt_header {
  u8 version = 1;
  u8 size = sizeof(wqn_comm_pkt_header);
  u8 reserved = 0;
  u8 endpoint;
  u8 opcode;
  u8 detail = 0;
  u16 sequence;  // of the endpoint and the direction
  u32 length;    // of the payload
};
static_assert(sizeof(wqn_comm_pkt_header) == 12);

enum ControlMessage : u8 {
  kControlAnswer = 0,  // to us: done; from us: the processor is to be switched off
  kVersionText = 1,    // from us: the request for it
};

enum CrashMessage : u8 {
  kCrashText = 0,     // from the second coprocessor: the message of its own crash
  kCrashRequest = 1,  // to the second coprocessor: crash; the payload byte selects how
};
