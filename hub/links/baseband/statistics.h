// Counters of the service "baseband" for the host. Times are in microseconds.
//
// The service accepts a packet of the host before it is sent. If the baseband does not answer, the packet is lost, and
// only counted as an abandoned wake-up. `sent` also counts such packets, and those that were refused because too many
// were waiting.
#pragma once
#include "common/types.h"

struct [[gnu::packed]] BasebandStatistics {
  u32 quiesces;
  u64 last_quiesce;
  // `sent_by_type`: number of sent frames with types 0 to 127, 128 to 191, and 192 to 255.
  u32 sent, sent_by_type[3];
  u64 last_sent;
  u32 received, receive_errors, received_by_type[3];
  u64 last_received;
  // Numbers of wake-ups: attempted, completed, timed out, abandoned, ended by a quiesce, started by the peer.
  u32 link[6];
};
static_assert(sizeof(BasebandStatistics) == 88);

constexpr u32 baseband_packet_type_group(u8 type) { return type < 128 ? 0 : type < 192 ? 1 : 2; }
