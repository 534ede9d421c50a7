#include "dmashim/host_endpoint.h"

#include "dmashim/dump.h"
#include "kernel/host/crashlog.h"
#include "kernel/host/endpoint.h"
#include "kernel/trace/kdebug.h"

constinit EndpointList active_endpoints, inactive_endpoints;
constinit HostEndpoint default_endpoint{0};

namespace {
constexpr u32 kEventActivated = 0x81000010, kEventDeactivated = 0x81000014;

HostEndpoint* table[kEndpoints];
}  // namespace

void register_endpoint(HostEndpoint* endpoint) {
  inactive_endpoints.append(endpoint);
  table[endpoint->index] = endpoint;
}

HostEndpoint& endpoint_at(u32 index) {
  return index < kEndpoints && table[index] ? *table[index] : default_endpoint;
}

void HostEndpoint::handle_message(HostMessage message) { ep_log_message(this, message); }

void ep_log_message(HostEndpoint* endpoint, HostMessage message) { endpoint->log.add() = message.word; }

void ep_send_message(HostEndpoint* endpoint, HostMessage message) {
  ep_log_message(endpoint, message);
  ignore(KSQ_mbi_endpoint_send_msg(kShimMailboxEndpoint, message.word, KSQ_WAIT_FOREVER));
}

void ep_reply(HostEndpoint* endpoint, HostMessage request, u32 code, u32 value) {
  u32 parameter = 0;
  switch (code) {
    case kAcknowledge: value = request.opcode; break;
    case kValue: parameter = request.parameter; break;
    default: KSQ_abort("attempted to send unsupported reply %d", code);
  }
  ep_send_message(endpoint, host_message(request.endpoint, request.tag, code, parameter, value));
}

void ep_reply_error(HostEndpoint* endpoint, HostMessage request, u32 code, u32 value) {
  if (code == 0 || code > kLastError) KSQ_abort("attempt to send unsupported error %d", code);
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
  _ksq_kdebug_record(kEventActivated, 1, endpoint->index);
  inactive_endpoints.remove(endpoint);
  active_endpoints.append(endpoint);
  endpoint->active = true;
}

void ep_deactivate(HostEndpoint* endpoint) {
  if (!endpoint->active) return;
  _ksq_kdebug_record(kEventDeactivated, 1, endpoint->index);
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
