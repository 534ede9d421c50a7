// Mailbox routes of the always-on processor, to the host and to the coprocessors that it serves.
#pragma once
#include "kernel/drivers/mailboxes/mailbox.h"
#include "kernel/host/endpoint.h"

enum class EndpointKind : u32 {
  host = 0,
  sensing = 1,
  controller = 4,  // has no mailbox route
  display = 9,
  bluetooth = 10,
  none = 0xFF,
};

struct MailboxRoute {
  EndpointKind kind;
  u32 number;  // the requested route number; after the start, the assigned one
  const KSQ_endpoint_record* endpoints;
};
extern MailboxRoute HMX_mailbox_routes[];  // ends with kind `none`

// Opens a route. These routes need no handshake, so all their endpoints are started immediately. Returns null if the
// image has no such route or it cannot be opened; its services then have no peer.
const MailboxRoute* HMX_open_route(EndpointKind kind, Mailbox& outbox, Mailbox& inbox);
