// The objects that host messages are addressed to. They are never destroyed, and everything here runs on the thread
// "main".
#pragma once
#include "common/list.h"
#include "dmashim/protocol.h"
#include "dmashim/ring.h"

class HostEndpoint : public Link<HostEndpoint> {
 public:
  constexpr explicit HostEndpoint(u32 number) : index(number) {}

  virtual void dump() {}          // into the crash dump
  virtual void service() {}       // in each pass of the loop while active, before a message is taken
  virtual void post_service() {}  // and after it
  virtual void handle_message(HostMessage message);  // here: only remembers it

  const u32 index;
  bool active = false;
  History<u64, 16> log;  // messages of both directions
};

using EndpointList = List<HostEndpoint, HostEndpoint>;
extern EndpointList active_endpoints, inactive_endpoints;

extern HostEndpoint default_endpoint;                   // of messages to endpoints that don't exist
extern HostEndpoint &control_endpoint, &perf_endpoint;  // what else is there from the start

void register_endpoint(HostEndpoint* endpoint);  // inactive
HostEndpoint& endpoint_at(u32 index);            // the default endpoint where there is no other

// Whether the host can be told something now: it listens, there is room, and nothing said before still waits for that. If
// not, there will be work as soon as it can.
bool host_outbox_has_room();

void ep_log_message(HostEndpoint* endpoint, HostMessage message);
void ep_send_message(HostEndpoint* endpoint, HostMessage message);  // now, or when there is room
void ep_reply(HostEndpoint* endpoint, HostMessage request, u32 code, u32 value = 0);
void ep_reply_error(HostEndpoint* endpoint, HostMessage request, u32 code, u32 value = 0);
void ep_activate(HostEndpoint* endpoint);
void ep_deactivate(HostEndpoint* endpoint);
void ep_print_message_log(const HostEndpoint* endpoint);
void ep_dump_all();

// "SPI2_RX"; "Unknown" for a number without a device.
struct EndpointName {
  explicit EndpointName(u32 index);
  char text[16];
};
