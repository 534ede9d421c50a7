#include "kernel/host/kdebug.h"

#include <gtest/gtest.h>

#include <optional>
#include <utility>

#include "kernel/devices/KSQ_device_methods.h"
#include "kernel/host/endpoint.h"
#include "kernel/host/route_table.h"
#include "kernel/memory/mc.h"
#include "kernel/native/mmu.h"
#include "kernel/native/processor.h"
#include "kernel/platform/devices.h"

namespace {
alignas(64) KdebugEvent ring[kKdebugHostRingCapacity];
u8 filter[kKdebugFilterSize];
u32 flushes = 0, notifications = 0;

std::optional<u64> host_word;
KSQ_endpoint_callback serve;
void* server;
KSQ_endpoint_watch_callback watch;
bool restarts_endpoint = false;  // the host restarts the endpoint as soon as it receives a notification
void say(u64 word) {
  host_word = word;
  serve(server, word);
}
}  // namespace

KSQ_workloop ksq_ep_work;
KSQ_status KSQ_mbi_endpoint_attach(_ksq_endpoint_handle, KSQ_endpoint_callback callback, void* context) {
  serve = callback;
  server = context;
  return KSQ_ST_OK;
}
KSQ_status _ksq_mbi_endpoint_watch(_ksq_endpoint_handle, KSQ_endpoint_watch_callback callback, void*) {
  watch = callback;
  return KSQ_ST_OK;
}
bool _ksq_mbi_endpoint_is_started(_ksq_endpoint_handle) { return true; }
KSQ_status KSQ_mbi_endpoint_receive_msg(_ksq_endpoint_handle, u64* word, u32) {
  if (!host_word) return KSQ_ST_TIMED_OUT;
  *word = *std::exchange(host_word, {});
  return KSQ_ST_OK;
}
KSQ_status _ksq_mbi_endpoint_answer(_ksq_endpoint_handle, u64 word) {
  notifications += KdebugWord{word}.type == kKdebugReady;
  if (std::exchange(restarts_endpoint, false)) watch(server, true);
  return KSQ_ST_OK;
}

u64 _ksq_mc_remote_alignment() { return 4096; }
KSQ_status KSQ_mc_register_local(void*, u64, KSQ_mc_cookie*, u32) { return KSQ_ST_NOT_SUPPORTED; }
KSQ_status KSQ_mc_register_remote(u64, u64 size, void** address, KSQ_mc_cookie* cookie, u32) {
  *address = size == kKdebugFilterSize ? static_cast<void*>(filter) : ring;
  *cookie = reinterpret_cast<KSQ_mc_cookie>(ring);
  return KSQ_ST_OK;
}
KSQ_status KSQ_mc_assume(KSQ_mc_cookie) { return KSQ_ST_OK; }
KSQ_status KSQ_mc_release(KSQ_mc_cookie, bool dirty) {
  flushes += dirty;
  return KSQ_ST_OK;
}
KSQ_status KSQ_mc_destroy(KSQ_mc_cookie) { return KSQ_ST_OK; }
u64 _ksq_mc_get_remote_address(KSQ_mc_cookie) { return 0; }

namespace {
struct Kdebug : testing::Test {
  static void SetUpTestSuite() {
    native_start_threads();
    ASSERT_EQ(KSQ_workloop_create(&ksq_ep_work, "work", nullptr, 65536, 57), KSQ_ST_OK);
    KSQ_kdebug_init();
  }
  Kdebug() {
    say(u64{kKdebugSetRing} << 48 | 0x8'0000'0000);
    flushes = notifications = 0;
  }
};

// While the host sleeps, the core accesses the host's memory uncached, so no event may remain in the cache.
TEST_F(Kdebug, LosesNothingWhileTheHostSleeps) {
  ASSERT_TRUE(_ksq_kdebug_record(0x3101'0000, 0));
  EXPECT_TRUE(native_cache_operations.empty());

  ASSERT_EQ(_ksq_dev_control(&KSQ_dev_kdebug_mbi, KSQ_DEV_IDLE), KSQ_ST_OK);
  EXPECT_EQ(flushes, 1u);
  const KdebugEvent* const event = _ksq_kdebug_record(0x3101'0000, 0);
  ASSERT_EQ(event, &ring[1]);
  const NativeCacheOperation written{NativeCacheOperation::clean_invalidate, reinterpret_cast<u64>(event),
                                     32};
  EXPECT_EQ(native_cache_operations, std::vector{written});

  ASSERT_EQ(_ksq_dev_control(&KSQ_dev_kdebug_mbi, KSQ_DEV_WAKE), KSQ_ST_OK);
  ASSERT_TRUE(_ksq_kdebug_record(0x3101'0000, 0));
  EXPECT_EQ(native_cache_operations.size(), 1u);

  say(u64{kKdebugRequestNotification} << 48);
  EXPECT_EQ(notifications, 1u);
  ASSERT_EQ(_ksq_dev_control(&KSQ_dev_kdebug_mbi, KSQ_DEV_IDLE), KSQ_ST_OK);
  ASSERT_EQ(_ksq_dev_control(&KSQ_dev_kdebug_mbi, KSQ_DEV_WAKE), KSQ_ST_OK);
  EXPECT_EQ(notifications, 2u) << "the host has not answered before its sleep, so it is notified again";
}

TEST_F(Kdebug, RepeatsANotificationIfTheHostRestartsAtOnce) {
  restarts_endpoint = true;
  say(u64{kKdebugRequestNotification} << 48);
  EXPECT_EQ(notifications, 2u);
}

TEST_F(Kdebug, OnlyRecordedEventsNotifyTheHost) {
  constexpr u32 kRecorded = 0x3101'0000, kFiltered = 0x3102'0000;
  filter[0x3101 / 8] = 1 << 0x3101 % 8;
  say(u64{kKdebugSetFilter} << 48 | 0x9'0000'0000);
  for (int i = 0; i < 3700; ++i) ASSERT_TRUE(_ksq_kdebug_record(kRecorded, 0));
  EXPECT_EQ(notifications, 1u);
  say(u64{kKdebugConsumed} << 48 | 1);  // the host reads one event, so the ring stays nearly full
  EXPECT_FALSE(_ksq_kdebug_record(kFiltered, 0));
  EXPECT_EQ(notifications, 1u);
  EXPECT_TRUE(_ksq_kdebug_record(kRecorded, 0));
  EXPECT_EQ(notifications, 2u);
}
}  // namespace
