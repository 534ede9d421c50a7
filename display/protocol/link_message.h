// The link for calls between the host's display driver and this firmware. It consists of control words on a mailbox
// endpoint and a region of the host's memory that contains the calls. To open the link, the host waits for the
// firmware's first message:
//
//   firmware                                      host
//     kLinkInit, kLinkRequest                 -->
//                                             <-- kLinkInit, kLinkReply: the region's address
//     kLinkInitReady: the cache line's size   -->
//
// The region must be aligned to 16 KB and begin with a link_region::Header. The firmware uses it until the coprocessor
// is reset, so a new driver must use the same region. To request its address and the size of a cache line again, the
// driver sends the first and the last of these messages itself. The first message also ends all calls of the previous
// driver, which may have crashed. This can take some seconds. The new driver must ignore all other messages until it has
// received both answers. Memory that previous drivers have provided with `allocate_buffer` stays in use.
//
// The calling side opens one of its streams. While it waits for the answer, the other side may make a call on the same
// stream, and so on. So calls on a stream are nested, and each side stores its own calls in a buffer for that stream.
//
// The firmware waits for answers without a time limit. It stops if it receives a reply with a status other than 0, or a
// call with an unknown selector or with records of a wrong size.
#pragma once
#include "common/fields.h"

constexpr u32 kDisplayLinkEndpointId = 55;

enum LinkSide : u32 { kHostSide, kFirmwareSide };
enum LinkMessageType : u32 { kLinkInit, kLinkInitReady, kLinkCall };
enum LinkPhase : u32 { kLinkRequest, kLinkReply };

union LinkMessage {
  u64 word = 0;
  Field64<0, 1> type;
  Field64<6, 7> phase;
  Bit64<8> opener;  // the LinkSide that has opened the stream
  // Whether the call opens the stream; 0 for a nested call, which is made while this stream handles another call.
  Bit64<9> opens;
  Field64<10, 15> stream;
  Field64<16, 31> offset;  // position of the call in the buffer of the calling side, aligned to a cache line
  Field64<32, 47> length;  // length of the call's header, input and output together
  Field64<48, 63> tag;     // returned in the reply

  Field64<16, 47> status;  // the result, in a reply
  Field64<16, 63> value;   // kLinkInit: address of the region; kLinkInitReady: size of a cache line
};

struct LinkCallHeader {
  u32 selector;
  u32 input_length;
  u32 output_length;
};

namespace link_region {
constexpr u32 kSize = 0xC'0000, kStreamCount = 4, kBufferSize = 0x8000;

// The part of the display's state that the host can read from shared memory, without a call.
constexpr u32 kState = 0x8'0000;
struct State {
  u32 has_timings;  // whether the panel receives pictures
  u32 last_swap;    // identifier of the swap that is displayed
};

// Returns the offset of the buffer in which `side` stores its calls on a stream. `opener` is the side that has opened
// the stream.
constexpr u32 buffer(u32 side, u32 opener, u32 stream) {
  return side * 0x4'0000 + (side == opener ? 0 : 0x2'0000) + stream * kBufferSize;
}

// Located at the start of the shared region until the firmware has replied to the host's first message.
struct Header {
  u64 heap_address;
  u32 heap_size;  // size of the additional memory for the firmware's heap; 0: none
  u32 alignment;  // alignment of the calls in a buffer; has no effect if it is smaller than a cache line
};
}  // namespace link_region
