// The panel must show the same pictures in every run mode, whether the firmware or the display's own controller shows
// the frames.
#include "tests/display/modes.h"

#include <gtest/gtest.h>

#include <random>

#include "display/pipeline/pipe/run_mode.h"
#include "host/display/machine.h"

namespace {
using enum GXV::RunMode;

TEST(RunModeManager, CanBeSelectedInAnyOrder) {
  host::DisplayMachine machine{"tests/display/modes"};
  host::DisplayDriver& driver = machine.driver;
  machine.session.image.patches().set('bArg', "gxv_vistub=1");
  machine.session.boot();
  driver.registry.set_frame_timing();
  driver.connect();
  driver.wait(driver.show({}, 0));
  // Waits until the frames that the firmware created at the start are complete.
  machine.session.run_for(soc::kSecond / 10);
  host::DisplaySessions& sessions = machine.sessions(33);
  sessions.connect();
  const host::DisplaySession& modes = sessions["zlksmc-service"];
  const host::Surface surface = driver.allocate(396, 484);
  std::minstd_rand random(4);
  for (u32 i = 0; i < 40; ++i) {
    const GXV::RunMode mode = std::array{automatic, streamed, normal}[random() % 3];
    const u32 commands = machine.pipe.controller.frames, under_way = driver.show({}, i);
    EXPECT_EQ(modes.command(kSetRunMode, bytes_of(mode)).status, IoStatus::ok);
    EXPECT_TRUE(driver.wait(under_way).is_shown);
    const u32 before = machine.pipe.controller.frames;
    EXPECT_LE(before, commands + 1);
    surface.pixel(i, i) = 0xFF00'0000 | static_cast<u32>(random());
    EXPECT_TRUE(driver.wait(driver.show({{surface}})).is_shown);
    EXPECT_EQ(machine.pipe.controller.frames - before, engine_writes_registers(mode));
    EXPECT_EQ(machine.pipe.controller.is_in_normal_mode(), mode == normal);
    EXPECT_EQ(machine.pipe.picture.at(i, i), surface.pixel(i, i) & 0xFF'FFFF);
  }
}
}  // namespace
