// The link layer to the always-on processor. That processor provides shared memory, and sets up a pair of rings in it
// for each mailbox endpoint. A thread handles the words from the mailbox and reads the records from the rings.
#pragma once
#include <span>

#include "common/link/iop_ringbuffer.h"
#include "common/saturating.h"

struct mbox_ll_config {
  const char* thread_name;
  u32 priority;
  u32 stack_size;
  std::span<const u32> endpoints;     // endpoints of route 0, which leads to the always-on processor
  u32 (*endpoint_of)(u32 interface);  // returns the endpoint for records of the interface
  // `message` points into the ring and is valid until the return.
  void (*receive)(u32 interface, std::span<const std::byte> message);
  void (*on_closed)(u32 endpoint);  // the link restarts; the other processor has lost all settings sent to it
  void (*on_opened)(u32 endpoint);
  // Returns whether the interface's client sends its settings again whenever the link has opened.
  bool (*repeats_settings)(u32 interface);
};

// Returns false if the link cannot be set up; the image cannot work without it.
bool mbox_ll_init(const mbox_ll_config& config);
void mbox_ll_on_clients_ready();  // called once, when the users of the link are ready
void mbox_ll_restart();           // restarts the link with all endpoints; called by any thread

enum MboxSendResult : u32 {
  kMboxSent,
  kMboxNotRunning,
  kMboxUnknownInterface,
  kMboxNoSpace,
  kMboxWrongContext
};
// Returns whether the interface's rings can be used. If the other processor has restarted, the link restarts, too.
bool mbox_ll_is_open(u32 interface);
// If the other processor restarts during the call, the record is kept and sent once the new ring is set up, unless the
// client sends its settings again anyway (`repeats_settings`). Later records are refused until then.
MboxSendResult mbox_ll_send(u32 interface, std::span<const PayloadPart> parts);

constexpr u32 kNoRouteIndex = 0xFFFF'FFFF;
u32 mbox_ll_route_index(u32 endpoint);  // returns the endpoint's index in the endpoint table of route 0

// Statistics in the format for the host. There is one entry for each endpoint in the endpoint table of route 0, except
// for the last endpoint, which transfers crash logs and does not belong to this link.
#pragma pack(push, 4)
struct mbox_ll_stats {
  SaturatingCounter sent, refused, without_space, words, received, wrong_tags, wrong_endpoints;
  u64 last_sent, last_word;
};
#pragma pack(pop)
static_assert(sizeof(mbox_ll_stats) == 44);
extern mbox_ll_stats _mbox_ll_log[7];
void mbox_ll_stats_reset();

struct mbox_ll_errors {
  SaturatingCounter refused, without_space, dropped;
};
extern mbox_ll_errors mbox_ll_link_errors;
