#include "display/blocks/abg.h"

#include <gtest/gtest.h>

#include "display/native/pipe.h"

namespace {
constexpr u32 kControl = 0xA0004, kLast = 0xA31FC;
constexpr auto kProperty = GXV::RuntimeProperty::enableABG;

TEST(AbgTable, RestoresTheTableAfterPowerOn) {
  NativePipe pipe;
  GXV::UPBlock_ABG block(pipe);
  pipe.registers.set(kControl, 0x10);
  pipe.registers.set(kLast, 77);
  block.did_boot();
  for (int cycle = 0; cycle < 2; ++cycle) {
    block.did_power_on();
    ASSERT_EQ(block.program_frame({}, true), GXV_OK);  // the picture passes the block unchanged
    EXPECT_EQ(pipe.registers.get(kLast + VelkoRegisterStream::kImmediateWriteOffset), 0u);
    ASSERT_EQ(block.program_frame({}, false), GXV_OK);
    EXPECT_EQ(pipe.registers.get(kLast + VelkoRegisterStream::kImmediateWriteOffset), 77u);
    EXPECT_EQ(pipe.registers.get(kControl), 0x11u);
    pipe.registers.set(kLast + VelkoRegisterStream::kImmediateWriteOffset, 0);
    block.will_power_off();
  }
}

TEST(AbgTable, IsNotWrittenAgainWhileTheHardwareStaysPowered) {
  NativePipe pipe;
  GXV::UPBlock_ABG block(pipe);
  pipe.registers.set(kControl, 0x10);
  block.did_boot();
  ASSERT_EQ(block.program_frame({}, false), GXV_OK);
  pipe.registers.logs = true;
  for (const bool on : {false, true}) {
    EXPECT_EQ(pipe.properties.set(kProperty, on), GXV_OK);
    ASSERT_EQ(block.program_frame({}, false), GXV_OK);
    EXPECT_EQ(pipe.registers.get(kControl), on ? 0x11u : 0u);
  }
  block.did_stop();  // disables the table until another frame is programmed
  EXPECT_EQ(pipe.registers.get(kControl), 0u);
  ASSERT_EQ(block.program_frame({}, false), GXV_OK);
  EXPECT_EQ(pipe.registers.get(kControl), 0x11u);
  EXPECT_EQ(pipe.registers.writes.size(), 4u);
}

TEST(AbgTable, IsUnsupportedWithoutAPanel) {
  NativePipe pipe;
  pipe.is_headless = true;
  GXV::UPBlock_ABG block(pipe);
  block.did_boot();
  EXPECT_EQ(pipe.properties.set(kProperty, true), GXV_UNSUPPORTED);
  EXPECT_EQ(pipe.properties.get(kProperty), 0u);
}
}  // namespace
