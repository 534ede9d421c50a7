// needs: images/gpufw
// Work that never ends, and work that reaches for memory that is not there.
#include <gtest/gtest.h>

#include "host/gpu/machine.h"

namespace {
using Fate = soc::Gpu::Fate;

struct GpuRecovers : testing::Test {
  GpuRecovers() { machine.control_power(); }

  std::optional<GpuRecoveryReport> report() const {
    for (const GpuMessage& message : machine.driver.messages)
      if (message.words[0] == GpuRecoveryReport::kKind) return std::bit_cast<GpuRecoveryReport>(message);
    return {};
  }

  host::GpuMachine machine;
  host::Session& session = machine.session;
};

TEST_F(GpuRecovers, FromWorkThatDoesNotEnd) {
  for (const Fate fate : {Fate::kHangs, Fate::kFaults}) {
    host::GpuMachine machine;
    machine.control_power();
    host::GpuQueue &first = machine.driver.add_queue(kCompute), &second = machine.driver.add_queue(kCompute);
    machine.session.boot();
    machine.gpu.fate = [&](u64 identifier) { return identifier == 1 ? fate : Fate::kEnds; };
    const host::GpuStamp good = first.submit({.duration = soc::kMillisecond, .identifier = 0});
    const host::GpuStamp bad = second.submit({.duration = soc::kMillisecond, .identifier = 1});
    const host::GpuStamp late = first.submit({.duration = soc::kMillisecond, .identifier = 2});
    EXPECT_TRUE(machine.session.run_until(
        [&] { return good.is_reached() && bad.is_reached() && late.is_reached(); }));
    EXPECT_EQ(machine.recoveries.count, 1u);
  }
}
}  // namespace
