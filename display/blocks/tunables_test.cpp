#include "display/blocks/tunables.h"

#include <gtest/gtest.h>

#include "display/native/pipe.h"

namespace {
TEST(Tunables, WrittenValuesMatchTheSelectedPanel) {
  const struct {
    const char* name;
    u32 panel, words, size;
  } cases[] = {{"DisplayLarge", 1, 283, 0x1C00170},   {"Disp", 1, 283, 0x1C00170},
               {"DisplaySmall", 2, 283, 0x18A0144},   {"DispTargetWx71", 3, 282, 0x1AE0160},
               {"DispTargetWx72", 4, 282, 0x1E4018C}, {"DispTargetWx77", 5, 281, 0x1AE0160},
               {"DispTargetWx78", 6, 281, 0x1E4018C}, {"DispTargetWx79", 7, 281, 0x19A01F6}};
  for (const auto& [name, panel, words, size] : cases) {
    SCOPED_TRACE(name);
    NativePipe pipe;
    GXV::UPBlock_Tunables_v1 tunables(pipe.stream);
    ASSERT_TRUE(tunables.select_panel(name));
    EXPECT_EQ(tunables.panel_number(), panel);
    EXPECT_EQ(tunables.write_tunables(), words);
    EXPECT_EQ(pipe.registers.get(0x4802C + VelkoRegisterStream::kImmediateWriteOffset), size);
  }
  NativePipe pipe;
  EXPECT_FALSE(GXV::UPBlock_Tunables_v1(pipe.stream).select_panel("Television"));
}
}  // namespace
