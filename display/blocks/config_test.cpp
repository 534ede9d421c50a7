// needs: display/pipeline/register_stream.cpp display/registry/runtime_properties.cpp soc/storage.cpp
#include "display/blocks/config.h"

#include <gtest/gtest.h>

#include "display/native/pipe.h"

namespace {
constexpr u32 kFirst = 0x46040, kLast = 0x462A8, kQosDebug = 0x46140;
constexpr auto kProperty = GXV::RuntimeProperty::qosDebug;

TEST(ConfigurationBlock, BringsTheBootLoadersSettingsBack) {
  NativePipe pipe;
  GXV::UPBlock_Config block(pipe);
  pipe.registers.set(kFirst, 0x1213);
  pipe.registers.set(kLast, 7);
  block.did_boot();
  for (int power_cycle = 0; power_cycle < 2; ++power_cycle) {
    for (const u32 offset : {kFirst, kLast}) pipe.registers.set(offset, 0);
    block.did_power_on();
    EXPECT_EQ(pipe.registers.get(kLast), 7u);
    EXPECT_EQ(pipe.registers.get(kFirst), 0u);
    EXPECT_EQ(block.program_frame({}, false), GXV_OK);
    EXPECT_EQ(pipe.registers.get(kFirst), 0x1210u);
  }
}

TEST(ConfigurationBlock, ProgramsAChangedPropertyWithTheNextFrame) {
  NativePipe pipe;
  GXV::UPBlock_Config block(pipe);
  EXPECT_EQ(pipe.properties.set(kProperty, 5), GXV_OK);
  EXPECT_EQ(pipe.requested_frames, 1);
  EXPECT_EQ(pipe.registers.get(kQosDebug), 0u);
  EXPECT_EQ(block.program_frame({}, false), GXV_OK);
  EXPECT_EQ(pipe.registers.get(kQosDebug), 5u);
  EXPECT_EQ(pipe.properties.get(kProperty), 5u);

  pipe.registers.logs = true;
  EXPECT_EQ(pipe.properties.set(kProperty, 5), GXV_OK);  // no change
  EXPECT_EQ(block.program_frame({}, false), GXV_OK);
  EXPECT_EQ(pipe.requested_frames, 1);
  EXPECT_TRUE(pipe.registers.writes.empty());
  EXPECT_EQ(pipe.properties.setProp<GXV::RuntimePropertyType::boolean>(63, true), GXV_ERROR);
}
}  // namespace
