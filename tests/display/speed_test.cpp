// needs: images/dispfw
// The number of instructions that the coprocessor executes for a frame, from the host's swap to the report. A simulated
// instruction takes one nanosecond.
#include <gtest/gtest.h>

#include "display/registry/runtime_properties.h"
#include "host/display/machine.h"

namespace {
TEST(DisplaySpeed, FrameStaysWithinTheInstructionLimit) {
  host::DisplayMachine machine;
  host::DisplayDriver& driver = machine.driver;
  machine.session.boot();
  driver.registry.set_frame_timing();
  driver.connect();
  ASSERT_TRUE(machine.session.run_until([&] { return machine.panel.is_on(); }));
  const host::Surface surfaces[] = {driver.allocate(396, 484), driver.allocate(396, 484)};
  const auto run = [&](u32 frames) {
    for (u32 i = 0; i < frames; ++i) driver.wait(driver.show({{surfaces[i % 2]}}));
    machine.session.run_for(2 * soc::DisplayPipe::kFramePeriod);
  };
  const struct {
    const char* name;
    bool is_normal;
    soc::Time most;
    u64 max_writes;
  } cases[] = {{"made by this core", false, 25'000, 12}, {"made by the controller", true, 33'000, 20}};
  for (const auto& [name, is_normal, most, max_writes] : cases) {
    constexpr u32 kFrames = 50, kNormalMode = static_cast<u32>(GXV::RuntimeProperty::enableNormalMode);
    EXPECT_EQ(driver.link.call(host_calls::set_boolean, kNormalMode, is_normal), CallStatus());
    run(3);
    const soc::Time busy = machine.chip.core.busy();
    machine.pipe.logs = true;
    machine.pipe.writes.clear();
    run(kFrames);
    const soc::Time each = (machine.chip.core.busy() - busy) / kFrames;
    const u64 written = machine.pipe.writes.size() / kFrames;
    RecordProperty(name, std::to_string(each) + " instructions, " + std::to_string(written) + " writes");
    EXPECT_LE(each, most) << name;
    EXPECT_LE(written, max_writes) << name;
  }
}

// Each frame has a different brightness, which the burn-in compensation has to process.
TEST(DisplaySpeed, BrightnessChangeStaysWithinTheInstructionLimit) {
  constexpr u32 kFrames = 50, kBrightness = static_cast<u32>(GXV::RuntimeProperty::brightnessLevel);
  host::DisplayMachine machine;
  host::DisplayDriver& driver = machine.driver;
  machine.session.image.patches().set('bArg', "bics_mode=1");
  machine.session.boot();
  driver.connect();
  driver.start_burn_in_tracking();
  driver.recalculate_burn_in_compensation();
  const auto change = [&](u32 frames) {
    for (u32 i = 0; i < frames; ++i) {
      driver.link.call(host_calls::set_fixed_point, kBrightness, (550 + i) << 16);
      driver.wait(driver.show({}, i + 1));
    }
  };
  change(5);
  machine.session.run_for(soc::kSecond);
  const soc::Time busy = machine.chip.core.busy();
  machine.pipe.logs = true;
  machine.pipe.writes.clear();
  change(kFrames);
  const soc::Time each = (machine.chip.core.busy() - busy) / kFrames;
  const u64 written = machine.pipe.writes.size() / kFrames;
  RecordProperty("with it", std::to_string(each) + " instructions, " + std::to_string(written) + " writes");
  EXPECT_EQ(machine.pipe.get(0x90004) & 3, 3u);
  EXPECT_LE(each, 100'000u);
  EXPECT_LE(written, 25u);
}
}  // namespace
