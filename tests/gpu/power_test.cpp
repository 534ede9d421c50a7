// needs: images/gpufw
// The GPU's power, as the host leaves it to the firmware.
#include <gtest/gtest.h>

#include "host/gpu/machine.h"

namespace {
struct GpuPower : testing::Test {
  GpuPower() { machine.control_power(); }

  void run(soc::Time duration) {
    const host::GpuStamp stamp = queue.submit({.duration = duration});
    ASSERT_TRUE(session.run_until([&] { return stamp.is_reached(); }));
  }
  bool is_off() const { return !machine.power_controller.state(); }

  host::GpuMachine machine;
  host::Session& session = machine.session;
  host::GpuQueue& queue = machine.driver.add_queue(kCompute);
};

TEST_F(GpuPower, IsOnWhileThereIsWork) {
  session.boot();
  EXPECT_TRUE(is_off());
  for (u32 i = 0; i < 3; ++i) {
    run(soc::kMillisecond);
    EXPECT_FALSE(is_off());
    EXPECT_TRUE(session.run_until([&] { return is_off(); }));
  }
}
}  // namespace
