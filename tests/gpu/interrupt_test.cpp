// needs: images/gpufw
// Interrupts of the blocks next to the GPU, which are not caused by work.
#include <gtest/gtest.h>

#include "chip/gpu.h"
#include "host/gpu/machine.h"

namespace {
constexpr u32 kCause = 4, kReply = 0x1AC;

TEST(GpuFirmware, AnswersInterruptsOfNeighbouringBlocks) {
  for (const u32 cause : {0x162u, 0xFFFF'FE00u | 0x162, 0x163u, 0u}) {
    SCOPED_TRACE(cause);
    host::GpuMachine machine;
    host::GpuQueue& queue = machine.driver.add_queue(kCompute);
    machine.session.boot();
    const host::GpuStamp stamp = queue.submit({.duration = soc::kMicrosecond});  // enables the interrupts
    ASSERT_TRUE(machine.wait_for(stamp));

    machine.neighbours[kInterruptCauseWindow].set(kCause, cause);
    machine.chip.interrupts.set_interrupt_line(chip::kGpuPeripheralInterrupt, true);
    soc::RegisterStorage& reply = machine.neighbours[kInterruptAcknowledgeWindow];
    const bool is_known = (cause & 0x1FF) == 0x162;
    EXPECT_EQ(machine.session.run_until_stopped(soc::kMillisecond).has_value(), !is_known);
    EXPECT_EQ(reply.get(kReply), is_known ? 4u : 0u);
    const auto& logs = machine.session.crash_logs.logs;
    EXPECT_EQ(logs.empty() ? "" : logs[0].message,
              is_known ? "" : "kpqWIQInterruptHandler: !!! Fatal Error: WIQ unexpected interupt received!");
  }
}
}  // namespace
