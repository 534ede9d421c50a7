// Service "pyx-control": lets the host connect the always-on processor to the display's coprocessor, and test the link.
#pragma once
#include "common/types.h"

enum DisplayControlProperty : u32 {
  // Any value starts the link, which then stays enabled; without memory (kDisplayLinkMemory), it has no effect. After a
  // restart of the display's coprocessor, the host has to write it again. This always restarts the link, so reports that
  // have not been read yet are lost.
  kDisplayLinkEnable = 208,
  kDisplayLinkMemory = 209,  // value: DisplayLinkMemory
};
struct DisplayLinkMemory {
  u64 address, size;  // half of the memory is used for each direction
};

enum DisplayControlCommand : u32 {
  // Payload: data for the display's coprocessor, which answers immediately. The image dispfw does not send the data
  // back, so its echoes have the size 0. The host must wait for each echo before it requests the next one; otherwise
  // DisplayEcho::sent is wrong.
  kDisplayEchoRequest = 0,
  kGetDisplayEchoes = 27,    // returns the DisplayEcho records of the received echoes
  kRepeatDisplayEcho = 31,   // payload: RepeatDisplayEchoRequest
  kDisplayEchoAnswer = 160,  // sent by the display's coprocessor: the data of a kDisplayEchoRequest
};
constexpr u16 kDisplayTestPacketType = 32;  // packet type

struct [[gnu::packed]] DisplayEcho {
  static constexpr u32 kMaxSize = 63;

  u64 sent, answered, received;  // in ticks; `answered` is measured by the display's coprocessor
  u8 is_received;
  u8 size;
  u8 data[kMaxSize];
};
static_assert(sizeof(DisplayEcho) == 89);

struct RepeatDisplayEchoRequest {
  static constexpr u32 kRepeatingMode = 1, kMaxSize = 32;

  u32 mode;
  u32 first_delay, period;  // in microseconds
  u32 left;                 // remaining repetitions
  u32 counter;              // offset of the data byte that is incremented each time
  u32 command;              // code of this service's command that is repeated
  u32 size;
  u8 data[kMaxSize];
};
static_assert(sizeof(RepeatDisplayEchoRequest) == 60);
