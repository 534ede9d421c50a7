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
static mbox_tl_client client;
u32 mbox_tl_iface_attach(u32, const mbox_tl_client& attached) {
  client = attached;
  return 0;
}
static std::vector<bool> requests;
u32 mbox_tl_send_hst_cmd(u32, u16, std::span<const std::byte> request) {
  requests.push_back(request.back() != std::byte{0});
  return 0;
}
static void answer(u32 status = 0) {
  client.receive({.category = PacketCategory::response,
                  .type = kDmaPowerAnswerType,
                  .payload = std::as_bytes(std::span(&status, 1))});
}

// The thread that sends data to the host may run between the announcement of the host's ring and prepare_host_memory().
TEST(HostMemory, IsNotAccessedBeforeItIsPrepared) {
  native_start_threads();
  EXPECT_FALSE(dram_is_reachable());
  ASSERT_TRUE(prepare_host_memory());
  EXPECT_TRUE(dram_is_reachable());
}

class DmaPower : public testing::Test {
 protected:
  void SetUp() override {
    native_start_threads();
    ASSERT_TRUE(prepare_host_memory());
    requests.clear();
  }
  void TearDown() override {
    native_start_thread(kTestThreadPriority + 1, [] { gp_dma_power_request(kDockClient, 0); });
    answer();
  }
  // Requests the power in another thread, which sets `has_power` once it may use the DMA controller.
  void request_power() {
    has_power = false;
    native_start_thread(kTestThreadPriority + 1, [this] {
      gp_dma_power_request(kDockClient, 1);
      has_power = true;
    });
  }
  bool has_power = false;
};

// The processor would hang if it accessed the DMA controller without power.
TEST_F(DmaPower, IsAwaitedWithoutATimeLimit) {
  request_power();
  KSQ_scheduler_pause(5'000'000);
  EXPECT_FALSE(has_power);
  EXPECT_EQ(requests, std::vector{true}) << "the always-on processor counts requests";
  answer();
  EXPECT_TRUE(has_power);
}

// When the always-on processor restarts, it has lost the earlier request.
TEST_F(DmaPower, IsRequestedAgainAfterTheLinkHasRestarted) {
  request_power();
  for (const bool was_granted : {false, true}) {
    if (was_granted) answer();
    EXPECT_EQ(has_power, was_granted);
    client.on_closed();
    request_power();
    EXPECT_FALSE(has_power);
    requests.clear();
    client.on_opened();
    EXPECT_EQ(requests, std::vector{true});
    EXPECT_FALSE(has_power);
  }
  answer();
  EXPECT_TRUE(has_power);
}

// The thread that sends data to the host may run between the opening of the link and on_opened().
TEST_F(DmaPower, OpeningTheLinkDoesNotReplaceTheAnswer) {
  client.on_closed();
  request_power();
  client.on_opened();
  EXPECT_FALSE(has_power);
  answer();
  EXPECT_TRUE(has_power);
}
