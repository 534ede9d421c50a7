#include "dmashim/host_endpoint.h"

#include "dmashim/dump.h"
#include "kernel/host/crashlog.h"
#include "kernel/host/endpoint.h"
#include "kernel/trace/kdebug.h"

constinit EndpointList active_endpoints, inactive_endpoints;

namespace {
constexpr u32 kEventActivated = 0x81000010, kEventDeactivated = 0x81000014;

HostEndpoint* table[kEndpoints];

struct DefaultEndpoint final : HostEndpoint {
  DefaultEndpoint() : HostEndpoint(0) { inactive_endpoints.append(this); }
};
[[gnu::init_priority(101)]] DefaultEndpoint default_endpoint;  // first on the list
}  // namespace

void EndpointList::append(HostEndpoint* endpoint) {
  endpoint->next = nullptr;
  endpoint->link = end_;
  *end_ = endpoint;
  end_ = &endpoint->next;
}

void EndpointList::remove(HostEndpoint* endpoint) {
  *endpoint->link = endpoint->next;
  if (endpoint->next)
    endpoint->next->link = endpoint->link;
  else
    end_ = endpoint->link;
}

void register_endpoint(HostEndpoint* endpoint) {
  inactive_endpoints.append(endpoint);
  table[endpoint->index] = endpoint;
}

HostEndpoint& endpoint_at(u32 index) {
  return index < kEndpoints && table[index] ? *table[index] : default_endpoint;
}

void HostEndpoint::handle_message(HostMessage message) { ep_log_message(this, message); }

void ep_log_message(HostEndpoint* endpoint, HostMessage message) { endpoint->log.add() = message.word; }

bool ep_send_message(HostEndpoint* endpoint, HostMessage message) {
  ep_log_message(endpoint, message);
  ignore(KSQ_mbi_endpoint_send_msg(kShimMailboxEndpoint, message.word, KSQ_WAIT_FOREVER));
  return true;
}

namespace {
HostMessage answer_to(HostMessage request, u32 code) {
  HostMessage reply;
  reply.endpoint = +request.endpoint;
  reply.tag = +request.tag;
  reply.opcode = code;
  return reply;
}
}  // namespace

void ep_reply(HostEndpoint* endpoint, HostMessage request, u32 code, u32 value) {
  HostMessage reply = answer_to(request, code);
  switch (code) {
    case kAcknowledge: reply.data = +request.opcode; break;
    case kValue:
      reply.parameter = +request.parameter;
      reply.data = value;
      break;
    default: KSQ_abort("attempted to send unsupported reply %d", code);
  }
  ep_send_message(endpoint, reply);
}

void ep_reply_error(HostEndpoint* endpoint, HostMessage request, u32 code, u32 value) {
  if (code == 0 || code > kLastError) KSQ_abort("attempt to send unsupported error %d", code);
  HostMessage reply = answer_to(request, kError);
  reply.parameter = code;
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
    dump_printf("T:%d O: %d P: %d D: 0x%08X\n", static_cast<int>(message.tag),
                static_cast<int>(message.opcode), static_cast<int>(message.parameter),
                static_cast<u32>(message.data));
  }
}

void ep_dump_all() {
  dump_printf("---Active Endpoints---\n");
  for (HostEndpoint* endpoint = active_endpoints.first(); endpoint; endpoint = endpoint->next) {
    dump_printf("Endpoint(%d) : %s\n", endpoint->index,
                static_cast<const char*>(EndpointName(endpoint->index)));
    ep_print_message_log(endpoint);
    endpoint->dump();
    dump_printf("\n");
  }
  dump_printf("---Inactive Endpoints---\n");
  for (const HostEndpoint* endpoint = inactive_endpoints.first(); endpoint; endpoint = endpoint->next) {
    dump_printf("Endpoint(%d) : %s\n", endpoint->index,
                static_cast<const char*>(EndpointName(endpoint->index)));
    ep_print_message_log(endpoint);
    dump_printf("\n");
  }
}
