// The endpoints to which the host addresses its messages. They exist until the image stops, and are only used by the
// thread "main".
#pragma once
#include "common/list.h"
#include "dmashim/protocol.h"
#include "dmashim/ring.h"

class HostEndpoint : public Link<HostEndpoint> {
 public:
  constexpr explicit HostEndpoint(u32 number) : index(number) {}

  virtual void dump() {}  // writes the endpoint's state into the crash dump
  // Called in each pass of the main loop while the endpoint is active, before a message is received.
  virtual void service() {}
  virtual void post_service() {}  // called at the end of each pass, even if no message was received
  virtual void handle_message(HostMessage message);  // the base class only logs it

  const u32 index;
  bool active = false;
  RecentRecords<u64, 16> log;  // the latest sent and received messages
};

using EndpointList = List<HostEndpoint, HostEndpoint>;
extern EndpointList active_endpoints, inactive_endpoints;

extern HostEndpoint default_endpoint;                   // receives messages for unknown endpoints
extern HostEndpoint &control_endpoint, &perf_endpoint;  // both always exist

void register_endpoint(HostEndpoint* endpoint);  // adds the endpoint to the inactive ones
HostEndpoint& find_endpoint(u32 index);          // returns the default endpoint if the number is unknown

// Returns whether a message can be sent at once: the host has started the endpoint, the outbox has room, and no earlier
// message waits. If it returns false, the main loop is woken as soon as a message can be sent.
bool host_outbox_has_room();

void ep_log_message(HostEndpoint* endpoint, HostMessage message);
// Sends the message now or when there is room.
void ep_send_message(HostEndpoint* endpoint, HostMessage message);
void ep_reply(HostEndpoint* endpoint, HostMessage request, u32 code, u32 value = 0);
void ep_reply_error(HostEndpoint* endpoint, HostMessage request, u32 code, u32 value = 0);
void ep_activate(HostEndpoint* endpoint);
void ep_deactivate(HostEndpoint* endpoint);
void ep_print_message_log(const HostEndpoint* endpoint);
void ep_dump_all();

// The name of an endpoint, for example "SPI2_RX", or "Unknown" for a number without a device.
struct EndpointName {
  explicit EndpointName(u32 index);
  char text[16];
};
