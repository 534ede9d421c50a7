// Packets that sessions exchange about themselves. All other types belong to their clients.
#pragma once
#include "common/types.h"

enum PacketType : u16 {
  kPacketOpened = 18,  // a session that this side has published: by a client with that number
  kPacketClosed = 19,
  kPacketLendMemory = 26,    // so many bytes of the image's; answered by their address and a cookie
  kPacketReturnMemory = 27,  // with both
  kPacketPublished = 0x30,   // a session: its name, and perhaps its properties
  kPacketTerminated = 0x32,  // it is gone
};
// Who misses one of these has a wrong picture for good.
constexpr bool is_news_of_sessions(u16 type) { return type == kPacketPublished || type == kPacketTerminated; }
constexpr std::size_t kPublishedNameSize = 32;

// In a command with buffers: where its data lies, and where the answer goes to. Both are named from the image's side.
struct [[gnu::packed]] OutOfLinePlaces {
  u64 output = 0, input = 0;            // addresses
  u32 output_size = 0, input_size = 0;  // 0: there is none; the input then follows in the packet
  u8 unused = 0;
  u8 input_is_cookie = 0;  // of memory that the image has lent
};
static_assert(sizeof(OutOfLinePlaces) == 26);
constexpr std::size_t kOldOutOfLinePlaces = 24;  // without the last two members

struct [[gnu::packed]] OutOfLineAnswer {
  OutOfLinePlaces places;
  u64 cookie = 0;  // of an output that the image has provided; left out otherwise
};

struct MemoryLoan {
  u64 address, cookie;
};
