#include "sense/variants/second_generation/host_control/dma_power.h"

#include <gtest/gtest.h>

#include <vector>

#include "kernel/native/processor.h"
#include "kernel/threads/thread.h"
#include "sense/platform/host_control.h"
#include "sense/platform/interfaces/hid_device.h"
#include "sense/platform/links/mbox_tl.h"
#include "sense/variants/second_generation/host_control/protocol.h"

u8 comm_wake_mode = kWakeByReport;
bool mbox_ll_is_open(u32) { return true; }
bool mbox_ll_has_unread_records(u32) { return false; }
static mbox_tl_client client;
u32 mbox_tl_iface_attach(u32, const mbox_tl_client& attached) {
  client = attached;
  return 0;
}
static std::vector<bool> requests;
static u16 sent_count;
u32 mbox_tl_send_hst_cmd(u32, u16, std::span<const std::byte> request) {
  requests.push_back(request.back() != std::byte{0});
  ++sent_count;
  return 0;
}
// Grants a request. `later_requests`: the number of requests that were sent after it.
static void grant(u16 later_requests) {
  constexpr u32 kGranted = 0;
  client.receive({.category = PacketCategory::response,
                  .type = kDmaPowerAnswerType,
                  .sequence = static_cast<u16>(sent_count - 1 - later_requests),
                  .payload = std::as_bytes(std::span(&kGranted, 1))});
}

// The thread that sends data to the host may run between the announcement of the host's ring and prepare_host_memory().
TEST(DmaPower, HostMemoryIsNotAccessedBeforeItIsPrepared) {
  native_start_threads();
  EXPECT_FALSE(dram_is_reachable());
  ASSERT_TRUE(prepare_host_memory());
  EXPECT_TRUE(dram_is_reachable());
}

// The processor would hang if it accessed the DMA controller without power. Each answer takes 500 ms.
TEST(DmaPower, OnlyTheAnswerToTheLastRequestGrantsPower) {
  native_start_threads();
  ASSERT_TRUE(prepare_host_memory());
  bool has_power = false;
  native_start_thread(kTestThreadPriority + 1, [&] {
    gp_dma_power_request(kDockClient, 1);
    has_power = true;
  });
  KSQ_scheduler_pause(500'000);
  grant(2);
  KSQ_scheduler_pause(400'000);
  EXPECT_EQ(requests, (std::vector{true, false, true})) << "the always-on processor counts requests";
  grant(1);
  EXPECT_FALSE(has_power);
  grant(0);
  EXPECT_TRUE(has_power);
  gp_dma_power_request(kDockClient, 0);  // returns without an answer
}

// When the always-on processor restarts, it has lost the earlier request.
TEST(DmaPower, IsRequestedAgainAfterTheLinkHasRestarted) {
  native_start_threads();
  ASSERT_TRUE(prepare_host_memory());
  requests.clear();
  native_start_thread(kTestThreadPriority + 1, [] { gp_dma_power_request(kDockClient, 1); });
  EXPECT_EQ(requests, std::vector{true});
  client.on_closed();
  client.on_opened();
  EXPECT_EQ(requests, (std::vector{true, true}));
  grant(0);
  gp_dma_power_request(kDockClient, 0);
}

// The thread that sends data to the host may run between the opening of the link and on_opened().
TEST(DmaPower, OpeningTheLinkDoesNotReplaceTheAnswer) {
  native_start_threads();
  ASSERT_TRUE(prepare_host_memory());
  client.on_closed();
  bool has_power = false;
  native_start_thread(kTestThreadPriority + 1, [&] {
    gp_dma_power_request(kDockClient, 1);
    has_power = true;
  });
  client.on_opened();
  EXPECT_FALSE(has_power);
  grant(0);
  EXPECT_TRUE(has_power);
  gp_dma_power_request(kDockClient, 0);  // returns without an answer
}
