// The link over which the host's display driver and this firmware call each other: control words on a mailbox endpoint,
// and a region of the host's memory with the calls themselves.
//
// The side that calls opens one of its streams. While it waits for the answer, the other side may call back on the same
// stream, and so on: calls on a stream nest, and each side stacks its own in a buffer for that stream.
#pragma once
#include "common/fields.h"

constexpr u32 kDisplayLinkEndpoint = 55;

enum LinkSide : u32 { kHostSide, kFirmwareSide };
enum LinkMessageType : u32 { kLinkInit, kLinkInitReady, kLinkCall };
enum LinkPhase : u32 { kLinkRequest, kLinkReply };

union LinkMessage {
  u64 word = 0;
  Field64<0, 1> type;
  Field64<6, 7> phase;
  Bit64<8> opener;  // the side that opened the stream
  Bit64<9> opens;   // with this call
  Field64<10, 15> stream;
  Field64<16, 31> offset;  // of the call in its buffer
  Field64<32, 47> length;  // header, input and output
  Field64<48, 63> tag;     // comes back in the reply

  Field64<16, 47> status;  // of a reply
  Field64<16, 63> value;   // kLinkInit: the region's address; kLinkInitReady: bytes of a cache line
};

struct LinkCallHeader {
  u32 selector;
  u32 input_length;
  u32 output_length;
};

namespace link_region {
constexpr u32 kSize = 0xC'0000, kStreams = 4, kBufferSize = 0x8000;

// Where the firmware keeps what the host may want to know without a call.
constexpr u32 kState = 0x8'0000;
struct State {
  u32 has_timings;  // pictures go to the panel
  u32 last_swap;    // that is on it
};

// Where a side lays out its calls on a stream.
constexpr u32 buffer(u32 side, u32 opener, u32 stream) {
  return side * 0x4'0000 + (side == opener ? 0 : 0x2'0000) + stream * kBufferSize;
}

struct Header {  // at its start, until the firmware has answered
  u64 heap_address;
  u32 heap_size;  // 0: no more memory for the firmware
  u32 alignment;  // of calls in a buffer, if more than a cache line
};
}  // namespace link_region
