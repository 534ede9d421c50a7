// Packets with which sessions are managed. All other types belong to the clients. To use a service of the image, the
// host
//
// 1. sets up the rings of the service's endpoint. The messages are those of the first example in
//    common/link/conversation.h, with the image as the owner, but the host sends "ready" and the image answers "go".
//    The tag of all records is kDisplayTag (common/link/iop_ringbuffer.h),
// 2. waits for the kPacketSessionPublished with the session's name; RingRecord::interface of this record identifies the
//    session,
// 3. sends commands to this interface (common/link/packet.h). The image answers each of them once, with an IoStatus,
//    but not necessarily in the same order. There is no time limit.
//
// When the host sets up the rings again, all sessions are published again.
//
// Each message wakes a sleeping host. So before the host sleeps, it should stop the packets of its endpoints with
// kLinkStop (common/link/link_word.h), and start them again afterwards. This matters most for endpoint 32: as soon as
// its rings exist, "powerlog-service" reports each brightness of the panel, in always-on mode also for each frame that
// is displayed while the host sleeps. While the packets are stopped, it keeps only the first four reports. It never
// reports that the panel is switched off.
#pragma once
#include "common/types.h"

enum PacketType : u16 {
  // The sender has opened a session of the receiver. Contains the number of the client.
  kPacketSessionOpened = 18,
  kPacketSessionClosed = 19,
  kPacketAllocateMemory = 26,       // requests memory from the image; the answer is a MemoryAllocation
  kPacketReleaseMemory = 27,        // returns the memory; contains the same MemoryAllocation
  kPacketSessionPublished = 0x30,   // a new session: its name, and optionally its properties
  kPacketSessionTerminated = 0x32,  // the session no longer exists
};
// Returns whether the packet must not be lost, because the receiver could not recover from it.
constexpr bool is_session_notification(u16 type) {
  return type == kPacketSessionPublished || type == kPacketSessionTerminated;
}
constexpr std::size_t kPublishedNameSize = 32;

// The buffers of a command. The image reads `input` and writes `output`. If the image receives the command, `input`
// contains the command's data and `output` the answer. If the image sends the command, `output` contains the command's
// data and `input` the answer.
struct [[gnu::packed]] OutOfLineBufferLocations {
  u64 output = 0, input = 0;  // addresses
  // 0: no such buffer; without an input buffer, the packet contains the input.
  u32 output_size = 0, input_size = 0;
  u8 unused = 0;
  u8 input_is_cookie = 0;  // the input is a cookie of memory that the image has allocated
};
static_assert(sizeof(OutOfLineBufferLocations) == 26);
constexpr std::size_t kOldOutOfLineBufferLocationsSize = 24;  // without the last two fields

struct [[gnu::packed]] OutOfLineAnswer {
  OutOfLineBufferLocations locations;
  u64 cookie =
      0;  // cookie of the output buffer if the image has allocated it; otherwise omitted from the packet
};

struct MemoryAllocation {
  u64 address, cookie;
};
