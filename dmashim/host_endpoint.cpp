#include "dmashim/host_endpoint.h"

#include "dmashim/dump.h"
#include "kernel/crash.h"
#include "kernel/drivers/mailboxes/mailbox.h"
#include "kernel/host/endpoint.h"
#include "kernel/host/kdebug.h"

constinit EndpointList active_endpoints, inactive_endpoints;
constinit HostEndpoint default_endpoint{0};

namespace {
constexpr u32 kChannelActivatedEventCode = 0x81000010, kChannelDeactivatedEventCode = 0x81000014;

HostEndpoint* table[kEndpointCount];

// Messages that wait for room in the outbox. Two are enough: a request has at most two answers, and no request is
// processed while messages wait.
struct {
  u64 words[2];
  u32 count;
} unsent;

KSQ_status try_send(u64 word) { return KSQ_mbi_endpoint_send_msg(kShimMailboxEndpoint, word, 0); }
}  // namespace

void register_endpoint(HostEndpoint* endpoint) {
  inactive_endpoints.append(endpoint);
  table[endpoint->index] = endpoint;
}

HostEndpoint& find_endpoint(u32 index) {
  return index < kEndpointCount && table[index] ? *table[index] : default_endpoint;
}

void HostEndpoint::handle_message(HostMessage message) { ep_log_message(this, message); }

void ep_log_message(HostEndpoint* endpoint, HostMessage message) { endpoint->log.add() = message.word; }

// Sends the messages in `unsent` first. Checks the endpoint and the outbox again after each of them: the host may stop
// the endpoint at any moment, and other threads may fill the outbox.
bool host_outbox_has_room() {
  while (_ksq_mbi_endpoint_is_started(kShimMailboxEndpoint) && KSQ_DEV_WRAPPER_OUTBOX.has_space()) {
    if (!unsent.count) return true;
    const KSQ_status status = try_send(unsent.words[0]);
    if (status == KSQ_ST_NOT_READY) return false;
    if (status == KSQ_ST_OK) unsent = {{unsent.words[1]}, unsent.count - 1};
  }
  return false;
}

void ep_send_message(HostEndpoint* endpoint, HostMessage message) {
  ep_log_message(endpoint, message);
  if (!unsent.count && try_send(message.word) == KSQ_ST_OK) return;
  unsent.words[unsent.count++] = message.word;
  host_outbox_has_room();  // sends `unsent`; if there is no room, the outbox's interrupt wakes the main loop
}

void ep_reply(HostEndpoint* endpoint, HostMessage request, u32 code, u32 value) {
  u32 parameter = 0;
  switch (code) {
    case kAcknowledge: value = request.opcode; break;
    case kValueReply: parameter = request.parameter; break;
    default: KSQ_abort("attempted to send unsupported reply %d", code);
  }
  ep_send_message(endpoint, host_message(request.endpoint, request.tag, code, parameter, value));
}

void ep_reply_error(HostEndpoint* endpoint, HostMessage request, u32 code, u32 value) {
  if (code == 0 || code > kMaxRequestError) KSQ_abort("attempt to send unsupported error %d", code);
  HostMessage reply = host_message(request.endpoint, request.tag, kError, code);
  if (code == kUnknownEndpoint) {
    reply.endpoint = 0;
    reply.data = +request.endpoint;
  }
  if (code == kWrongState) reply.data = value;
  ep_send_message(endpoint, reply);
}

void ep_activate(HostEndpoint* endpoint) {
  if (endpoint->active) return;
  _ksq_kdebug_record(kChannelActivatedEventCode, 1, endpoint->index);
  inactive_endpoints.remove(endpoint);
  active_endpoints.append(endpoint);
  endpoint->active = true;
}

void ep_deactivate(HostEndpoint* endpoint) {
  if (!endpoint->active) return;
  _ksq_kdebug_record(kChannelDeactivatedEventCode, 1, endpoint->index);
  active_endpoints.remove(endpoint);
  inactive_endpoints.append(endpoint);
  endpoint->active = false;
}

void ep_print_message_log(const HostEndpoint* endpoint) {
  dump_printf("EP Message Log\n");
  for (u32 i = 0; i < 16; ++i) {
    const HostMessage message{endpoint->log[i]};
    const u32 tag = message.tag, opcode = message.opcode, parameter = message.parameter, data = message.data;
    dump_printf("T:%d O: %d P: %d D: 0x%08X\n", tag, opcode, parameter, data);
  }
}

void ep_dump_all() {
  const auto dump = [](const char* title, const EndpointList& endpoints) {
    dump_printf("%s", title);
    for (HostEndpoint& endpoint : endpoints) {
      dump_printf("Endpoint(%d) : %s\n", endpoint.index, EndpointName(endpoint.index).text);
      ep_print_message_log(&endpoint);
      if (endpoint.active) endpoint.dump();
      dump_printf("\n");
    }
  };
  dump("---Active Endpoints---\n", active_endpoints);
  dump("---Inactive Endpoints---\n", inactive_endpoints);
}
