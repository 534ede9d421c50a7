#include "kernel/host/route.h"

#include <algorithm>
#include <cstdlib>

#include "kernel/assert.h"
#include "kernel/devices/KSQ_device_methods.h"
#include "kernel/drivers/mailboxes/mailbox.h"
#include "kernel/threads/wait.h"

namespace {
constexpr u32 kMaxMessagesPerInterrupt = 8;  // maximum number of messages per interrupt

union PackedMessage {
  u64 word = 0;
  Field64<0, 55> payload;
  Field64<56, 63> endpoint;
};

bool is_endpoint(u32 number) { return is_system_endpoint(number) || is_application_endpoint(number); }

MessageFormat format_of(KSQ_dev_handle* mailbox) {
  u32 format = 0;
  ignore(_ksq_dev_control(mailbox, KSQ_MAILBOX_FORMAT, 0, &format));
  switch (format) {
    case 1:
    case 2:
    case 18: return MessageFormat::one_word;
    case 256:
    case 512: return MessageFormat::pair;
    default: return MessageFormat::unknown;
  }
}

void deliver(EndpointRoute& route, u32 number, u64 payload) {
  _ksq_mbi_log_record(route.log, kMessageReceived, payload, number);
  Endpoint* const endpoint = route.find(number);
  if (!endpoint) {
    route.dropped_messages = true;
    return;
  }
  if (endpoint->callback && endpoint->callback(endpoint->context, payload)) return;
  if (KSQ_queue_try_add(&endpoint->queue, &payload) != KSQ_ST_OK)
    KSQ_abort("MBI queue overflow:%s", endpoint->name);
}

// Handles the inbox's interrupt.
void receive(void* context) {
  EndpointRoute& route = *static_cast<EndpointRoute*>(context);
  MailboxMessage messages[kMaxMessagesPerInterrupt];
  u32 count = route.format == MessageFormat::unknown ? 0 : kMaxMessagesPerInterrupt;
  if (count) _ksq_mailbox_receive_several(route.inbox, messages, &count);
  for (u32 i = 0; i < count; ++i) {
    const MailboxMessage& message = messages[i];
    if (route.format == MessageFormat::pair) {
      deliver(route, static_cast<u32>(message.endpoint), message.payload);
    } else {
      const PackedMessage packed{message.payload};
      deliver(route, packed.endpoint, packed.payload);
    }
  }
  ignore(_ksq_dev_control(route.inbox, KSQ_MAILBOX_RECEIVE_INTERRUPT, true));
}

struct EndpointCounts {
  u32 endpoints, highest;
};
EndpointCounts count_endpoints(const KSQ_endpoint_record* table) {
  EndpointCounts size{};
  for (; table->queue_depth; ++table) {
    if (!is_endpoint(table->number)) continue;
    ++size.endpoints;
    if (table->number > size.highest) size.highest = table->number;
  }
  return size;
}

KSQ_status add_endpoints(EndpointRoute& route, const KSQ_endpoint_record* table) {
  for (; table->queue_depth; ++table) {
    if (!is_endpoint(table->number)) continue;
    Endpoint& endpoint = route.endpoints[route.endpoint_count];
    endpoint.name = table->name;
    const KSQ_status status = KSQ_queue_init(&endpoint.queue, table->queue_depth);
    if (status != KSQ_ST_OK) return status;
    ++route.endpoint_count;
    route.by_number[table->number] = &endpoint;
  }
  return KSQ_ST_OK;
}

template <typename T>
T* allocate(u32 count) {
  return static_cast<T*>(std::calloc(count, sizeof(T)));
}
}  // namespace

KSQ_status _ksq_mbi_build_route(EndpointRoute** result, const KSQ_endpoint_record* table,
                                KSQ_dev_handle* outbox, KSQ_dev_handle* inbox) {
  const EndpointCounts size = count_endpoints(table);
  EndpointRoute* const route = allocate<EndpointRoute>(1);
  if (!route) return KSQ_ST_NO_MEMORY;
  route->outbox = outbox;
  route->inbox = inbox;
  route->format = format_of(inbox);
  route->highest = size.highest;
  route->endpoints = allocate<Endpoint>(size.endpoints + 1);
  route->by_number = allocate<Endpoint*>(size.highest + 1);
  const KSQ_status status =
      route->endpoints && route->by_number ? add_endpoints(*route, table) : KSQ_ST_NO_MEMORY;
  if (status != KSQ_ST_OK)
    _ksq_mbi_free_route(route);
  else
    *result = route;
  return status;
}

void _ksq_mbi_free_route(EndpointRoute* route) {
  for (u32 i = 0; i < route->endpoint_count; ++i) KSQ_queue_destroy(&route->endpoints[i].queue);
  std::free(route->endpoints);
  std::free(route->by_number);
  std::free(route->log);
  std::free(route);
}

KSQ_status _ksq_mbi_enable_route(EndpointRoute& route) {
  KSQ_status status = _ksq_dev_control(route.inbox, KSQ_DEV_INIT);
  if (status == KSQ_ST_OK) status = _ksq_dev_control(route.outbox, KSQ_DEV_INIT);
  if (status == KSQ_ST_OK) status = _ksq_mailbox_set_callback(route.inbox, receive, &route);
  if (status == KSQ_ST_OK) status = _ksq_dev_control(route.inbox, KSQ_MAILBOX_ENABLE, true);
  if (status != KSQ_ST_OK) return status;
  route.up = true;
  return _ksq_dev_control(route.inbox, KSQ_MAILBOX_RECEIVE_INTERRUPT, true);
}

void _ksq_mbi_disable_route(EndpointRoute& route) {
  route.up = false;
  ignore(_ksq_dev_control(route.inbox, KSQ_DEV_STOP));
  ignore(_ksq_dev_control(route.outbox, KSQ_DEV_STOP));
}

namespace {
inline KSQ_status post(EndpointRoute& route, u32 number, const Endpoint& endpoint, u64 payload, u32 timeout) {
  MailboxMessage message{payload, number};
  if (route.format != MessageFormat::pair) [[unlikely]] {
    if (route.format == MessageFormat::unknown) return KSQ_ST_MAPPING_FAILED;
    PackedMessage packed{payload};
    packed.endpoint = number;
    message = {packed.word, 0};
  }
  const KSQ_status status = _ksq_mailbox_send(route.outbox, &message, timeout, &endpoint.started);
  if (status == KSQ_ST_OK) _ksq_mbi_log_record(route.log, kMessageSent, payload, number);
  return status;
}

bool wait_for_start(Endpoint& endpoint, u32 timeout) {
  ++endpoint.senders;
  const bool has_started = wait_until(&endpoint, timeout, [&] { return endpoint.started; });
  --endpoint.senders;
  return has_started;
}

// Waits until the endpoint is started, then for room. Starts over if the coprocessor has slept meanwhile.
[[gnu::noinline]] KSQ_status wait_and_post(EndpointRoute& route, u32 number, Endpoint& endpoint, u64 payload,
                                           u32 timeout) {
  const u64 start = _ksq_timebase_now();
  const auto time_left = [&] {
    if (timeout == KSQ_WAIT_FOREVER) return timeout;
    const u64 waited = _ksq_timer_ticks_to_us(_ksq_timebase_now() - start);
    return timeout - static_cast<u32>(std::min<u64>(waited, timeout));
  };
  while (wait_for_start(endpoint, time_left()) && route.up) {
    const KSQ_status status = post(route, number, endpoint, payload, time_left());
    if (status != KSQ_ST_NOT_READY) return status;
  }
  return KSQ_ST_NOT_READY;
}
}  // namespace

KSQ_status _ksq_mbi_post(EndpointRoute& route, u32 number, Endpoint& endpoint, u64 payload, u32 timeout) {
  const KSQ_status status = post(route, number, endpoint, payload, 0);
  const bool may_wait = status == KSQ_ST_FULL || status == KSQ_ST_NOT_READY;
  if (timeout && may_wait) [[unlikely]]
    return wait_and_post(route, number, endpoint, payload, timeout);
  return status;
}

KSQ_status _ksq_mbi_post_if_started(EndpointRoute& route, u32 number, const Endpoint& endpoint, u64 payload,
                                    u32 timeout) {
  return post(route, number, endpoint, payload, timeout);
}
