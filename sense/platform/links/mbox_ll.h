// The link layer to the always-on processor, which owns the memory that both share and sets up a pair of rings in it for
// each mailbox endpoint. A thread of ours follows its words and reads what it writes.
#pragma once
#include <span>

#include "common/link/iop_ringbuffer.h"
#include "common/saturating.h"

struct mbox_ll_config {
  const char* thread_name;
  u32 priority;
  u32 stack_size;
  std::span<const u32> endpoints;     // of route 0, which leads to the always-on processor
  u32 (*endpoint_of)(u32 interface);  // whose record it is
  void (*receive)(u32 interface, std::span<const std::byte> message);  // in the ring, until it returns
  void (*closed)(u32 endpoint);  // the other side has forgotten what it was told
  void (*opened)(u32 endpoint);
  bool (*tells_again)(u32 interface);  // its user does, by itself, whatever was forgotten
};

bool mbox_ll_init(const mbox_ll_config& config);  // false: the image cannot do without
void mbox_ll_client_ready();                      // once, when those who use the link are there
void mbox_ll_begin();                             // anew, with all endpoints; from any thread

enum MboxAnswer : u32 { kMboxSent, kMboxNotRunning, kMboxUnknown, kMboxNoRoom, kMboxWrongContext };
bool mbox_ll_is_open(u32 interface);  // its rings may be used
// The first record that finds the other side started anew waits for its new ring, unless it is told again anyway.
MboxAnswer mbox_ll_send(u32 interface, std::span<const RingPart> parts);

constexpr u32 kNoRouteIndex = 0xFFFF'FFFF;
u32 mbox_ll_route_index(u32 endpoint);  // its place in the endpoint table of route 0

// As the host reads it, for each place of that table but the last.
#pragma pack(push, 4)
struct mbox_ll_stats {
  Saturating sent, refused, without_room, words, received, wrong_tags, wrong_endpoints;
  u64 last_sent, last_word;
};
#pragma pack(pop)
static_assert(sizeof(mbox_ll_stats) == 44);
extern mbox_ll_stats _mbox_ll_log[7];
void mbox_ll_stats_reset();

struct mbox_ll_errors {
  Saturating refused, without_room, dropped;
};
extern mbox_ll_errors mbox_ll_link_errors;
