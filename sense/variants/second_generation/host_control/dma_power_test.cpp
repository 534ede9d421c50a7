#include "sense/variants/second_generation/host_control/dma_power.h"

#include <gtest/gtest.h>

#include "kernel/native/processor.h"
#include "sense/platform/host_control.h"
#include "sense/platform/interfaces/hid_device.h"
#include "sense/platform/links/mbox_tl.h"

u8 comm_wake_mode = kWakeByReport;
bool mbox_ll_is_open(u32) { return true; }
u32 mbox_tl_iface_attach(u32, const mbox_tl_client&) { return 0; }

// The thread that sends data to the host may run between the announcement of the host's ring and dram_begin().
TEST(DmaPower, HostMemoryIsNotAccessedBeforeItIsPrepared) {
  native_start_threads();
  EXPECT_FALSE(dram_is_reachable());
  ASSERT_TRUE(dram_begin());
  EXPECT_TRUE(dram_is_reachable());
}
