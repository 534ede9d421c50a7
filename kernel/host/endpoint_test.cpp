#include "kernel/host/endpoint.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <deque>
#include <functional>
#include <map>
#include <string>
#include <utility>
#include <vector>

#include "common/reader.h"
#include "kernel/devices/interrupt_lines.h"
#include "kernel/drivers/mailboxes/mailbox.h"
#include "kernel/host/crashlog.h"
#include "kernel/host/dev_syslog_mbi.h"
#include "kernel/host/io_reporting.h"
#include "kernel/host/management.h"
#include "kernel/host/message_log.h"
#include "kernel/host/route_table.h"
#include "kernel/host/syslog.h"
#include "kernel/native/clock.h"
#include "kernel/native/interrupts.h"
#include "kernel/native/stopped.h"
#include "kernel/native/threads.h"
#include "kernel/platform/devices.h"
#include "kernel/threads/queue.h"

namespace {
struct Section {
  KSQ_crashlog_writer writer;
  void* context;
};
std::vector<Section> sections;
bool truncated;

// A simulated mailbox that records its calls and messages.
struct FakeMailbox : KSQ_dev_handle {
  explicit FakeMailbox(u32 format = 256) : KSQ_dev_handle({}, run), format(format) {}

  void interrupt() {
    native_interrupts_enabled = native_thread_context = false;
    callback(context);
    native_interrupts_enabled = native_thread_context = true;
  }

  u32 format;
  std::string calls;
  std::deque<MailboxMessage> messages;
  KSQ_interrupt_handler callback = nullptr;
  void* context = nullptr;
  KSQ_status send_status = KSQ_ST_OK;
  u32 timeout = 0;

 private:
  static FakeMailbox& self(KSQ_dev_handle* device) { return *static_cast<FakeMailbox*>(device); }
  static u64 control(KSQ_dev_handle* device, u64 selector, u64 argument, u64 result) {
    if (selector == KSQ_MAILBOX_FORMAT) {
      *reinterpret_cast<u32*>(result) = self(device).format;
      return KSQ_ST_OK;
    }
    if (selector == KSQ_MAILBOX_READ_REGISTER) {
      *reinterpret_cast<u32*>(result) = static_cast<u32>(100 + argument);
      return argument == KSQ_MAILBOX_HOST_MASK ? KSQ_ST_NO_DEVICE : KSQ_ST_OK;
    }
    self(device).calls += std::to_string(selector) + ' ';
    return KSQ_ST_OK;
  }
  static u64 set_callback(KSQ_dev_handle* device, u64 callback, u64 context, u64) {
    self(device).callback = reinterpret_cast<KSQ_interrupt_handler>(callback);
    self(device).context = reinterpret_cast<void*>(context);
    return KSQ_ST_OK;
  }
  static u64 send(KSQ_dev_handle* device, u64 message, u64 timeout, u64 wanted) {
    if (!*reinterpret_cast<const bool*>(wanted)) return KSQ_ST_NOT_READY;
    self(device).timeout = static_cast<u32>(timeout);
    if (self(device).send_status == KSQ_ST_OK)
      self(device).messages.push_back(*reinterpret_cast<MailboxMessage*>(message));
    return self(device).send_status;
  }
  static u64 receive_messages(KSQ_dev_handle* device, u64 to, u64 count, u64) {
    auto& queue = self(device).messages;
    u32& room = *reinterpret_cast<u32*>(count);
    room = std::min<u32>(room, queue.size());
    std::copy_n(queue.begin(), room, reinterpret_cast<MailboxMessage*>(to));
    queue.erase(queue.begin(), queue.begin() + room);
    return !queue.empty();
  }
  static constexpr KSQ_dev_method run[10] = {control, nullptr, nullptr, set_callback, send,
                                             nullptr, nullptr, nullptr, nullptr,      receive_messages};
};
}  // namespace

// The kernel's own endpoints and devices are replaced by empty ones.
KSQ_dev_handle& KSQ_dev_syslog_mbi = *new FakeMailbox;
InterruptController KSQ_dev_wrapper_icu;
KSQ_status _ksq_mgmt_start(KSQ_workloop*) { return KSQ_ST_OK; }
KSQ_status _ksq_ioreport_start(u32, KSQ_workloop*) { return KSQ_ST_OK; }

KSQ_status KSQ_crashlog_register_handler(u32, u32, KSQ_crashlog_writer writer, void* context) {
  sections.push_back({writer, context});
  return KSQ_ST_OK;
}
void _ksq_crashlog_unregister_handler(u32, u32, KSQ_crashlog_writer, void*) { sections.pop_back(); }
void _ksq_crashlog_truncated() { truncated = true; }

// Simulated queues. A waiting receiver calls `native_while_blocked`, in which the test can add an entry.
static std::map<const _ksq_queue*, std::deque<u64>> queues;
KSQ_status KSQ_queue_init(_ksq_queue* queue, u32 capacity, u32) {
  queue->capacity = capacity;
  return KSQ_ST_OK;
}
void KSQ_queue_destroy(_ksq_queue* queue) { queues.erase(queue); }
KSQ_status KSQ_queue_try_add(_ksq_queue* queue, const void* entry) {
  if (queues[queue].size() == queue->capacity) return KSQ_ST_FULL;
  queues[queue].push_back(*static_cast<const u64*>(entry));
  return KSQ_ST_OK;
}
KSQ_status KSQ_queue_try_remove(_ksq_queue* queue, void* entry) {
  if (queues[queue].empty()) return KSQ_ST_EMPTY;
  *static_cast<u64*>(entry) = queues[queue].front();
  queues[queue].pop_front();
  return KSQ_ST_OK;
}
KSQ_status KSQ_queue_remove(_ksq_queue* queue, void* entry) {
  native_while_blocked();
  return KSQ_queue_try_remove(queue, entry);
}
KSQ_status _ksq_queue_remove_timeout(_ksq_queue* queue, void* entry, s64) {
  return KSQ_queue_try_remove(queue, entry) == KSQ_ST_OK ? KSQ_ST_OK : KSQ_ST_TIMED_OUT;
}

// Happens once while a thread waits with a time limit. Without it, or if the thread still waits, the wait times out.
static std::function<void()> event_before_timeout;
void KSQ_timer_call_after(_ksq_timer_call* call, u64 microseconds) {
  native_while_blocked = [=] {
    if (const auto event = std::exchange(event_before_timeout, nullptr)) return event();
    native_ticks += _ksq_timer_us_to_ticks(microseconds);
    call->callback(call->argument);
  };
}
void KSQ_timer_cancel(_ksq_timer_call*) {}

namespace {
constexpr KSQ_endpoint_record kTable[] = {{0, 8, 0, "management-ep"}, {2, 4, 0, "syslog-ep"},
                                          {20, 4, 0, "nowhere"},      {55, 2, 0, "link"},
                                          {32, 2, 0, "first"},        {}};

class EndpointTest : public testing::Test {
 protected:
  EndpointTest() {
    native_while_blocked = nullptr;
    EXPECT_EQ(_ksq_mbi_route_create(&route, kTable, &outbox, &inbox), KSQ_ST_OK);
    EXPECT_EQ(_ksq_mbi_route_set_enabled(route, true), KSQ_ST_OK);
  }
  ~EndpointTest() {
    _ksq_mbi_route_destroy(route);
    EXPECT_TRUE(sections.empty());
  }

  u32 handle(u32 endpoint) const { return endpoint_handle(route, endpoint); }
  void arrive(u32 endpoint, u64 payload) {
    inbox.messages.push_back({payload, endpoint});
    inbox.interrupt();
  }

  FakeMailbox inbox, outbox;
  u32 route = KSQ_ANY_ROUTE;
};

TEST_F(EndpointTest, RejectsMissingRoutesAndEndpoints) {
  u64 word;
  EXPECT_EQ(KSQ_mbi_endpoint_send_msg(endpoint_handle(8, 32), 0, 0), KSQ_ST_NOT_FOUND);
  EXPECT_EQ(KSQ_mbi_endpoint_send_msg(endpoint_handle(7, 32), 0, 0), KSQ_ST_NO_DEVICE);
  EXPECT_EQ(KSQ_mbi_endpoint_send_msg(handle(32), 0, 0), KSQ_ST_NOT_READY);  // endpoint 32 is not started
  for (const u32 endpoint : {1u, 12u, 20u, 31u, 56u, 0xFFFFu}) {
    EXPECT_EQ(KSQ_mbi_endpoint_send_msg(handle(endpoint), 0, 0), KSQ_ST_NOT_FOUND) << endpoint;
    EXPECT_EQ(_ksq_mbi_endpoint_start(handle(endpoint)), KSQ_ST_NOT_FOUND) << endpoint;
  }
  EXPECT_EQ(KSQ_mbi_endpoint_receive_msg(handle(32), &word, 0), KSQ_ST_EMPTY);
  EXPECT_EQ(_ksq_mbi_route_set_enabled(route, false), KSQ_ST_OK);
  EXPECT_EQ(KSQ_mbi_endpoint_receive_msg(handle(32), &word, 0), KSQ_ST_NOT_READY);
  EXPECT_EQ(KSQ_mbi_endpoint_send_msg(handle(1), 0, 0), KSQ_ST_NOT_READY);

  u32 same = route;
  EXPECT_EQ(_ksq_mbi_route_create(&same, kTable, &outbox, &inbox), KSQ_ST_IN_USE);
  EXPECT_EQ(_ksq_mbi_route_create(&same, kTable, nullptr, &inbox), KSQ_ST_INVALID);
}

TEST_F(EndpointTest, RouteReturnsItsEndpointsAsABitMap) {
  EXPECT_EQ(_ksq_mbi_route_map_words(route), 2u);
  EXPECT_EQ(_ksq_mbi_route_map_word(route, 0), 0x0000'0005u);
  EXPECT_EQ(_ksq_mbi_route_map_word(route, 1), 0x0080'0001u);
  _ksq_mbi_route_start_mapped(route, 1, 0xFFFF'FFFF);
  EXPECT_TRUE(_ksq_mbi_endpoint_is_started(handle(55)));
  EXPECT_FALSE(_ksq_mbi_endpoint_is_started(handle(2)));
  EXPECT_EQ(_ksq_mbi_route_set_started(route, false), KSQ_ST_OK);
  EXPECT_FALSE(_ksq_mbi_endpoint_is_started(handle(55)));
}

TEST_F(EndpointTest, QueuesMessagesThatTheCallbackDoesNotHandle) {
  static std::vector<u64> seen;
  const auto take_odd = [](void*, u64 message) {
    seen.push_back(message);
    return message % 2 == 1;
  };
  EXPECT_EQ(KSQ_mbi_endpoint_attach(handle(32), take_odd, nullptr), KSQ_ST_OK);
  for (const u64 message : {1, 2, 3}) inbox.messages.push_back({message, 32});
  inbox.messages.push_back({4, 31});  // there is no endpoint 31
  inbox.messages.push_back({5, u64{1} << 53 | 55});
  inbox.interrupt();
  EXPECT_EQ(seen, std::vector<u64>({1, 2, 3}));
  u64 message;
  EXPECT_EQ(KSQ_mbi_endpoint_receive_msg(handle(32), &message, 0), KSQ_ST_OK);
  EXPECT_EQ(message, 2u);
  EXPECT_EQ(KSQ_mbi_endpoint_receive_msg(handle(55), &message, 0), KSQ_ST_OK);
  EXPECT_EQ(message, 5u);
  // 21 (KSQ_MAILBOX_RECEIVE_INTERRUPT) unmasks the interrupt: when the route is enabled, and after reading.
  EXPECT_EQ(inbox.calls, "1 20 21 21 ");
}

TEST_F(EndpointTest, StopsTheImageWhenAQueueOverflows) {
  arrive(55, 1);
  arrive(55, 2);
  try {
    arrive(55, 3);
    ADD_FAILURE();
  } catch (const Stopped& stopped) {
    EXPECT_STREQ(stopped.what(), "MBI queue overflow:link");
  }
  native_interrupts_enabled = native_thread_context = true;
}

TEST_F(EndpointTest, SendersWaitUntilTheEndpointIsStarted) {
  native_while_blocked = [&] {
    native_ticks += _ksq_timer_us_to_ticks(30);
    EXPECT_EQ(_ksq_mbi_endpoint_start(handle(32)), KSQ_ST_OK);
  };
  EXPECT_EQ(KSQ_mbi_endpoint_send_msg(handle(32), 7, KSQ_WAIT_FOREVER), KSQ_ST_OK);
  EXPECT_EQ(outbox.timeout, KSQ_WAIT_FOREVER);
  EXPECT_EQ(outbox.messages.back().endpoint, 32u);

  EXPECT_EQ(_ksq_mbi_endpoint_stop(handle(32)), KSQ_ST_OK);
  EXPECT_EQ(KSQ_mbi_endpoint_send_msg(handle(32), 7, 0), KSQ_ST_NOT_READY);
  // The sender waits until its timeout, and then the endpoint is still stopped.
  EXPECT_EQ(KSQ_mbi_endpoint_send_msg(handle(32), 7, 100), KSQ_ST_NOT_READY);

  event_before_timeout = [&] {
    native_ticks += _ksq_timer_us_to_ticks(30);
    EXPECT_EQ(_ksq_mbi_endpoint_start(handle(32)), KSQ_ST_OK);
  };
  EXPECT_EQ(KSQ_mbi_endpoint_send_msg(handle(32), 7, 100), KSQ_ST_OK);
  EXPECT_EQ(outbox.timeout, 70u) << "time left to wait for room in the mailbox";

  native_thread_context = false;
  EXPECT_EQ(KSQ_mbi_endpoint_send_msg(handle(32), 7, 100), KSQ_ST_INVALID);
  native_thread_context = true;
}

TEST_F(EndpointTest, ReceiversWaitUntilTheirTimeout) {
  u64 message;
  EXPECT_EQ(KSQ_mbi_endpoint_receive_msg(handle(32), &message, 0), KSQ_ST_EMPTY);
  EXPECT_EQ(KSQ_mbi_endpoint_receive_msg(handle(32), &message, 50), KSQ_ST_TIMED_OUT);
  native_while_blocked = [&] { arrive(32, 9); };
  EXPECT_EQ(KSQ_mbi_endpoint_receive_msg(handle(32), &message, KSQ_WAIT_FOREVER), KSQ_ST_OK);
  EXPECT_EQ(message, 9u);
}

TEST_F(EndpointTest, LogsTheLatestMessagesForTheCrashLog) {
  EXPECT_EQ(KSQ_mbi_log_create(route, 0), KSQ_ST_INVALID);
  EXPECT_EQ(KSQ_mbi_log_create(route, 4), KSQ_ST_OK);
  EXPECT_EQ(_ksq_mbi_endpoint_start(handle(2)), KSQ_ST_OK);
  native_ticks = 103;
  for (const u64 message : {1, 2, 3, 4, 5})
    EXPECT_EQ(KSQ_mbi_endpoint_send_msg(handle(2), message, 0), KSQ_ST_OK);
  outbox.send_status = KSQ_ST_FULL;
  EXPECT_EQ(KSQ_mbi_endpoint_send_msg(handle(2), 99, 0), KSQ_ST_FULL);
  arrive(2, 6);

  alignas(8) u8 output[200];
  ASSERT_EQ(sections.size(), 1u);
  truncated = false;
  EXPECT_EQ(sections[0].writer(sections[0].context, output, sizeof output), 28u + 4 * 24);
  EXPECT_FALSE(truncated);
  Reader reader(std::as_bytes(std::span(output)));
  const auto head = reader.read<CrashMailbox>();
  EXPECT_EQ(head.inbox_status, 101u);
  EXPECT_EQ(head.inbox_mask, 102u);
  EXPECT_EQ(head.state, 4u);
  EXPECT_EQ(head.route, route);
  for (u32 i = 0; i < 4; ++i) {
    const auto entry = reader.read<MessageLogEntry>();
    EXPECT_EQ(entry.payload, 3 + i);
    EXPECT_EQ(entry.time, i == 3 ? 101u : 100u);  // the lowest bit marks received messages
  }
  EXPECT_EQ(sections[0].writer(sections[0].context, output, 28 + 52 + 24 + 1), 28u + 2 * 24);
  EXPECT_TRUE(truncated);
  EXPECT_EQ(sections[0].writer(sections[0].context, output, 27), 0u);
}

TEST(MessageFormats, PackEndpointAndPayloadIntoAWord) {
  FakeMailbox inbox(18), outbox(18);
  u32 route = 3;
  ASSERT_EQ(_ksq_mbi_route_create(&route, kTable, &outbox, &inbox), KSQ_ST_OK);
  ASSERT_EQ(_ksq_mbi_route_set_enabled(route, true), KSQ_ST_OK);
  ASSERT_EQ(_ksq_mbi_route_set_started(route, true), KSQ_ST_OK);
  EXPECT_EQ(KSQ_mbi_endpoint_send_msg(endpoint_handle(route, 55), 0xFF12'3456'789A'BCDE, 0), KSQ_ST_OK);
  EXPECT_EQ(outbox.messages.back().payload, 0x3712'3456'789A'BCDEu);
  inbox.messages = outbox.messages;
  inbox.interrupt();
  u64 message;
  EXPECT_EQ(KSQ_mbi_endpoint_receive_msg(endpoint_handle(route, 55), &message, 0), KSQ_ST_OK);
  EXPECT_EQ(message, 0x0012'3456'789A'BCDEu);
  _ksq_mbi_route_destroy(route);
}
}  // namespace
