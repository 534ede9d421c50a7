// Internal structures of the link: memory that both sides access, and the streams that carry the calls.
#pragma once
#include "display/library/event_source.h"
#include "display/library/workloop.h"
#include "display/link/link.h"
#include "display/protocol/link_message.h"
#include "kernel/memory/mc.h"

constexpr u32 kLocalSide = kFirmwareSide;

// Carries a call and all calls that are nested in it. This object is protected by the gate of its workloop. A thread
// that waits for a message sleeps on this object's address.
struct LinkStream {
  u32 index = 0, opener = 0;
  UPWorkloop workloop;  // if the host opens the stream, the thread of this workloop serves the calls
  GXV::UPInterruptEventSource opened;
  bool is_closed = false;  // no call can begin on this stream
  // Whether a call is active on this stream. Protected by the gate of the link. The interrupt handler sets it
  // without the gate, but only for streams that the host opens. Only calls of the host use these.
  bool in_use = false;
  _ksq_thread* owner = nullptr;  // the thread that uses the stream; null while there is none
  u32 top = 0;                   // number of buffer bytes that active calls use
  LinkMessage last;

  u32 local_buffer_offset() const { return link_region::buffer(kLocalSide, opener, index); }
  u32 peer_buffer_offset() const { return link_region::buffer(!kLocalSide, opener, index); }
  // Called when the host makes a call, which the stream's thread then serves.
  void claim_for_request(LinkMessage request);
  void link_callee_thread();
};

struct LinkState {
  void link_message_handler();

  UPWorkloop workloop;  // the thread receives messages; the gate protects the use of the streams
  LinkStream streams[2][link_region::kStreamCount];  // indexed by the side that opens the stream
  u8* region = nullptr;                              // null until the host has opened the link
  u64 region_address = 0;
  KSQ_mc_cookie region_cookie = nullptr;
  u32 call_alignment = 0;
  // Threads that wait for a free stream sleep on this address. Threads that wait for an answer sleep on their stream.
  char stream_freed = 0;
};
extern LinkState link;

// Maps a part of the link's shared memory while this object exists. The first `read` bytes are read-only. The following
// `written` bytes can be written.
class MappedLinkMemory {
 public:
  MappedLinkMemory(u32 offset, u32 read, u32 written);
  ~MappedLinkMemory();
  MappedLinkMemory(const MappedLinkMemory&) = delete;

 private:
  const u32 start_, written_;  // start and size of the part that this firmware can write
};

// Called in the gate of the link when another driver of the host connects. Ends all calls in both directions, since the
// previous driver may have crashed.
void link_end_calls();

LinkResult link_send_message(const LinkStream& stream, LinkMessage message);
