#include "sense/variants/second_generation/host_control/dma_power.h"

#include <gtest/gtest.h>

#include <vector>

#include "kernel/native/processor.h"
#include "sense/platform/host_control.h"
#include "sense/platform/interfaces/hid_device.h"
#include "sense/platform/links/mbox_tl.h"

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

// The thread that sends data to the host may run between the announcement of the host's ring and prepare_host_memory().
TEST(DmaPower, HostMemoryIsNotAccessedBeforeItIsPrepared) {
  native_start_threads();
  EXPECT_FALSE(dram_is_reachable());
  ASSERT_TRUE(prepare_host_memory());
  EXPECT_TRUE(dram_is_reachable());
}

// When the always-on processor restarts, it has lost the earlier request.
TEST(DmaPower, IsRequestedAgainAfterTheLinkHasRestarted) {
  native_start_threads();
  ASSERT_TRUE(prepare_host_memory());
  gp_dma_power_request(kDockClient, 1);
  EXPECT_EQ(requests, std::vector{true});
  client.on_closed();
  client.on_opened();
  EXPECT_EQ(requests, (std::vector{true, true}));
}
