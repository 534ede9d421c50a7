// The inside of the link: memory that both sides write, and the streams on which calls run.
#pragma once
#include "display/library/event_source.h"
#include "display/library/workloop.h"
#include "display/link/link.h"
#include "display/protocol/link_message.h"
#include "kernel/memory/mc.h"

constexpr u32 kLinkSide = kFirmwareSide;

// A call and all those nested into it. The gate of its workloop guards the record; whoever waits for a message on the
// stream sleeps on the record.
struct LinkStream {
  u32 index = 0, opener = 0;
  UPWorkloop workloop;  // of a stream that the host opens: its thread serves the calls
  GXV::UPInterruptEventSource opened;
  bool is_closed = false;  // nobody may begin a call on it
  bool in_use = false;     // inside the link's gate; a stream of the host is claimed by the interrupt handler
  _ksq_thread* owner = nullptr;  // while in use
  u32 top = 0;                   // bytes of our buffer that calls in flight take
  LinkMessage last;

  u32 own_buffer() const { return link_region::buffer(kLinkSide, opener, index); }
  u32 peer_buffer() const { return link_region::buffer(!kLinkSide, opener, index); }
  void claim(LinkMessage request);  // by the host's call, which its thread then serves
  void link_callee_thread();
};

struct LinkState {
  void link_message_handler();

  UPWorkloop workloop;                           // receives; its gate guards who uses which stream
  LinkStream streams[2][link_region::kStreams];  // by the side that opens them
  u8* region = nullptr;                          // null until the host has opened the link
  u64 region_address = 0;
  KSQ_mc_cookie region_cookie = nullptr;
  u32 call_alignment = 0;
  char stream_freed = 0;  // slept on by whoever needs a stream; on a stream itself he waits for an answer
};
extern LinkState link;

// Bytes of the region that are ours for as long as this exists: some only to read, and behind them some to write, too.
class SharedRange {
 public:
  SharedRange(u32 offset, u32 read, u32 written);
  ~SharedRange();
  SharedRange(const SharedRange&) = delete;

 private:
  const u32 start_, written_;  // of what is written
};

LinkResult link_send_message(const LinkStream& stream, LinkMessage message);
