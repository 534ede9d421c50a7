#include "kernel/host/message_log.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>

#include "common/writer.h"
#include "kernel/devices/KSQ_device_methods.h"
#include "kernel/drivers/mailboxes/mailbox.h"
#include "kernel/host/crashlog.h"
#include "kernel/host/route_table.h"

MessageLog* _ksq_mbi_log_allocate(u32 capacity) {
  void* const memory = std::calloc(1, sizeof(MessageLog) + u64{capacity} * sizeof(MessageLogEntry));
  if (memory) static_cast<MessageLog*>(memory)->capacity = capacity;
  return static_cast<MessageLog*>(memory);
}

void _ksq_mbi_log_append(MessageLog& log, u32 direction, u64 payload, u32 endpoint) {
  const u32 number = std::atomic_ref(log.total).fetch_add(1, std::memory_order_relaxed);
  log.entries[number % log.capacity] = {endpoint, payload,
                                        (_ksq_timebase_now() & ~kMessageDirectionMask) | direction};
}

namespace {
KSQ_status read(KSQ_dev_handle* mailbox, u32 which, u32* value) {
  return _ksq_dev_control(mailbox, KSQ_MAILBOX_READ_REGISTER, which, value);
}

CrashMailbox describe_mailbox(const EndpointRoute& route, u32 index) {
  CrashMailbox state{};
  const bool inbox_off = read(route.inbox, KSQ_MAILBOX_CONTROL, &state.inbox_status) == KSQ_ST_NOT_READY;
  ignore(read(route.inbox, KSQ_MAILBOX_MASK, &state.inbox_mask));
  const bool outbox_off = read(route.outbox, KSQ_MAILBOX_CONTROL, &state.outbox_status) == KSQ_ST_NOT_READY;
  const bool no_host_side =
      read(route.outbox, KSQ_MAILBOX_HOST_MASK, &state.outbox_host_mask) == KSQ_ST_NO_DEVICE;
  if (no_host_side)
    state.state = CrashMailbox::kNoHostSideFlag;
  else if (outbox_off)
    state.state = CrashMailbox::kOutboxOffFlag;
  if (inbox_off) state.state |= CrashMailbox::kInboxOffFlag;
  state.route = index;
  return state;
}

bool write_messages(const MessageLog& log, Writer& writer) {
  constexpr u32 kKeptFree = sizeof(CrashMailbox) + sizeof(MessageLogEntry);
  const u32 held = std::min(log.total, log.capacity);
  for (u32 i = log.total - held; i != log.total; ++i) {
    if (writer.remaining() <= kKeptFree) return false;
    writer.write(log.entries[i % log.capacity]);
  }
  return true;
}
}  // namespace

u32 _ksq_mbi_crashlog_handler(void* route_index, u8* output, u32 capacity) {
  const u32 index = reinterpret_cast<u64>(route_index);
  EndpointRoute* route;
  if (_ksq_mbi_find_route(index, route) != KSQ_ST_OK) return 0;
  Writer writer({output, capacity});
  bool complete = writer.write(describe_mailbox(*route, index));
  if (complete && route->log) complete = write_messages(*route->log, writer);
  if (!complete) _ksq_crashlog_truncated();
  return writer.used();
}
