// The channel to the host. Requests, replies and reports are sent as packets through the dock FIFO or, if the host has
// set one up, through a ring in the host's memory.
#pragma once
#include "common/io_status.h"
#include "common/saturating.h"
#include "sense/platform/comm_status.h"
#include "sense/platform/dock/packet_ring.h"

struct HidRequests;

// An interface that the host can address. Requests are answered on the receiving thread.
struct tl_scm_endpoint {
  u8 id;
  u32 reports;  // number of reports sent
  const HidRequests* requests;
};
enum tl_scm_registration : u32 { kTlRegistered = 0, kTlTableFull = 3, kTlRegisteredAlready = 4 };

bool tl_scm_start();  // returns false if the channel's devices cannot be started
tl_scm_registration tl_scm_ep_register(u8 endpoint, const HidRequests* requests);
tl_scm_endpoint* tl_scm_ep_lookup(u8 endpoint);

// Urgency of a message. Messages from interrupt handlers are always urgent. Messages without a flag wait for the next
// urgent message.
enum tl_scm_flags : u32 {
  kTlUrgent = 1,  // sent immediately, with all waiting messages
  kTlBulk = 2,    // sent with the next urgent message, or when enough data is waiting
};
u32 tl_scm_send(u8 endpoint, const comm_iovec* parts, u32 count, u32 flags);  // returns 1 on failure
u32 tl_scm_pkt_send(u8 type, u8 tag, u8 endpoint, const u16* echo, const comm_iovec* parts, u32 count,
                    u32 flags);
u32 tl_scm_checksum(const comm_iovec* parts, u32 count);
void tl_scm_wake_host();

// If `on` is set, every report is sent immediately, and the host is notified of it. Otherwise, bulk reports wait until
// there is enough data or an urgent message.
void tl_scm_enable_notifications(bool on);
bool tl_scm_notifications_are_enabled();

// Statistics in the format for the host.
struct tl_scm_stats {
  SaturatingCounter received, replied;
  struct Ring {
    u32 max_used, size;
  } urgent, interrupt, bulk;
  SaturatingCounter failed_sends;
  SaturatingCounter urgent_overflows, interrupt_overflows, bulk_overflows;
  SaturatingCounter unknown_types, unknown_interfaces;
};
static_assert(sizeof(tl_scm_stats) == 56);
tl_scm_stats tl_scm_get_stats();
void tl_scm_stats_reset();

struct tl_scm_errors {
  SaturatingCounter failed_sends, overflows, dropped;
};
extern tl_scm_errors tl_scm_link_errors;

IoStatus comm_status_to_hid_status(CommStatus status);
