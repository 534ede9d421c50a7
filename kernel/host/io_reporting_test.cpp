#include "kernel/host/io_reporting.h"

#include <gtest/gtest.h>

#include <utility>

#include "kernel/host/endpoint.h"
#include "kernel/host/route_table.h"
#include "kernel/memory/mc.h"
#include "kernel/protocol/buffer_word.h"

namespace {
alignas(64) std::byte buffer[4096];
KSQ_power_callback change_power;
KSQ_endpoint_callback receive;
int transient_windows;
u32 updates;  // of the buffer
u32 announcements;
void (*on_gate_exit)();  // only called once
}  // namespace

void _ksq_workloop_gate_enter(KSQ_workloop*) {}
void _ksq_workloop_gate_exit(KSQ_workloop*) {
  if (const auto act = std::exchange(on_gate_exit, nullptr)) act();
}
void _ksq_event_source_init(KSQ_event_source*, u32 (*)(void*), void*) {}
KSQ_status _ksq_workloop_add_event_source(KSQ_workloop*, KSQ_event_source*) { return KSQ_ST_OK; }
void _ksq_pulvo_account(bool) {}
KSQ_status _ksq_power_register_sleep_callback(KSQ_power_callback function, void*) {
  change_power = function;
  return KSQ_ST_OK;
}
KSQ_status KSQ_mbi_endpoint_attach(_ksq_endpoint_handle, KSQ_endpoint_callback callback, void*) {
  receive = callback;
  return KSQ_ST_OK;
}
KSQ_status _ksq_mbi_endpoint_watch(_ksq_endpoint_handle, KSQ_endpoint_watch_callback, void*) {
  return KSQ_ST_OK;
}
bool _ksq_mbi_endpoint_is_started(_ksq_endpoint_handle) { return true; }
KSQ_status KSQ_mbi_endpoint_send_msg(_ksq_endpoint_handle, u64 message, u32) {
  if (message == kIoReportChannelAddedMessage) {
    ++announcements;
    receive(nullptr, u64{kIoReportAcknowledge} << 54);
  } else if (message != kIoReportFormattedMessage) {
    receive(nullptr, encode_buffer({kPageSize, sizeof buffer}));
  }
  return KSQ_ST_OK;
}
KSQ_status KSQ_mbi_endpoint_receive_msg(_ksq_endpoint_handle, u64*, u32) { return KSQ_ST_NO_MEMORY; }
KSQ_status _ksq_mbi_endpoint_answer(_ksq_endpoint_handle, u64) { return KSQ_ST_OK; }
KSQ_status KSQ_mc_register_remote(u64, u64, void** address, KSQ_mc_cookie*, u32) {
  *address = buffer;
  return KSQ_ST_OK;
}
KSQ_status KSQ_mc_destroy(KSQ_mc_cookie) { return KSQ_ST_OK; }
KSQ_status KSQ_mc_release_subrange(KSQ_mc_cookie, u64, u64) {  // ends each update
  EXPECT_EQ(transient_windows, 1);
  ++updates;
  return KSQ_ST_OK;
}
void _ksq_mc_transient_begin() { ++transient_windows; }
void _ksq_mc_transient_end() { --transient_windows; }

namespace {
void wake_up() {
  change_power(nullptr, {.from = KSQ_POWER_SLEEP, .to = KSQ_POWER_ON, .resets_session = true});
}
KSQ_status add_channel() {
  const KSQ_ioreport_channel channel{.name = "name", .group = "group"};
  return _ksq_ioreport_add_simple(
      &channel, [](void*) -> u64 { return 1; }, nullptr);
}
}  // namespace

// When the coprocessor wakes up, the host has not yet announced that it is awake, so its memory is device memory.
TEST(IoReporting, AccessesTheBufferOnlyInTheTransientWindow) {
  KSQ_workloop workloop{};
  ASSERT_EQ(_ksq_ioreport_start(0, &workloop), KSQ_ST_OK);
  wake_up();
  EXPECT_EQ(add_channel(), KSQ_ST_OK);
  EXPECT_EQ(updates, 2u);
  EXPECT_EQ(transient_windows, 0);
}

// The power thread gets a new buffer, and adds all channels to it, while another thread adds a channel.
TEST(IoReporting, AnnouncesNewChannelsOnceDuringAWakeUp) {
  KSQ_workloop workloop{};
  ASSERT_EQ(_ksq_ioreport_start(0, &workloop), KSQ_ST_OK);
  wake_up();
  EXPECT_EQ(add_channel(), KSQ_ST_OK);
  change_power(nullptr, {.from = KSQ_POWER_ON, .to = KSQ_POWER_SLEEP, .resets_session = true});
  announcements = 0;
  on_gate_exit = wake_up;
  EXPECT_EQ(add_channel(), KSQ_ST_OK);
  EXPECT_EQ(announcements, reinterpret_cast<const IoReportHeader*>(buffer)->channel_count);
}
