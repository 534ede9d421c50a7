#include "sense/platform/gp_dma.h"

#include <gtest/gtest.h>

#include "kernel/memory/vm.h"
#include "kernel/native/low_memory.h"
#include "kernel/native/processor.h"
#include "kernel/native/registers.h"
#include "kernel/native/stopped.h"
#include "kernel/threads/semaphore.h"
#include "sense/platform/devices.h"
#include "sense/platform/host_control.h"
#include "soc/dma.h"

KSQ_status KSQ_vm_virt_to_phys(const void* address, u64* physical) {
  *physical = ChipWithLowAddresses::physical(address);
  return KSQ_ST_OK;
}

namespace {
constexpr u64 kBase = 0x1000'0000;
constexpr u32 kLine = 0x1'0034;
_ksq_semaphore copied;
}  // namespace
constinit const u32 kFirstDmaChannel = 0;
DmaController general_purpose_dma({kBase, 0x280}, kLine, 4);

namespace {
TEST(GeneralPurposeDma, CopiesQueuedSegmentsTogether) {
  ChipWithLowAddresses chip;
  soc::DmaController model(chip, kLine);
  const NativeRegisterWindow window(kBase, 0x280, model);
  native_start_threads();
  ASSERT_EQ(general_purpose_dma.start(), KSQ_ST_OK);
  general_purpose_dma.enable(true);

  gp_dma_chan* const agent = gp_dma_channel_init(1, [] { ignore(KSQ_semaphore_signal(&copied)); });
  EXPECT_EQ(agent->channel, 1u);
  EXPECT_EQ(gp_dma_program(agent), 4u);
  u8 from[kDmaQueueSize], to[kDmaQueueSize]{};
  for (const u8 round : {1, 2}) {
    for (u32 i = 0; i < kDmaQueueSize; ++i) {
      from[i] = static_cast<u8>(round * 16 + i);
      gp_dma_add_desc(agent, ChipWithLowAddresses::physical(from + i), ChipWithLowAddresses::physical(to + i),
                      1);
    }
    EXPECT_EQ(gp_dma_program(agent), 0u);
    EXPECT_EQ(gp_dma_program(agent), 4u);
    EXPECT_EQ(KSQ_semaphore_wait(&copied), KSQ_ST_OK);
    EXPECT_TRUE(std::ranges::equal(from, to));
  }

  for (u32 i = 0; i < kDmaQueueSize; ++i) gp_dma_add_desc(agent, 0, 0, 1);
  EXPECT_THROW(gp_dma_add_desc(agent, 0, 0, 1), Stopped);
  EXPECT_THROW(gp_dma_channel_init(2, nullptr), Stopped);
  EXPECT_THROW(gp_dma_channel_init(1, nullptr), Stopped);  // the channel is in use
}
}  // namespace
