#include "display/cpu/controller.h"

#include <gtest/gtest.h>

#include "kernel/native/registers.h"
#include "soc/storage.h"

namespace {
using namespace GXV;

struct DisplayProcessor : testing::Test {
  DisplayProcessor() { stream.init({window.base, window.size, 1}); }
  u64 loaded(u64 place) const { return registers.get(VelkoRegisterStream::kImmediateWriteOffset + place); }

  soc::RegisterStorage registers;
  const NativeRegisterWindow window{0x1000'0000, 0x40'0000, registers};
  VelkoRegisterStream stream;
  const u32 start[2] = {1, 2}, end[1] = {3};
  const M3Hal_v1::ProgramSegment instructions[3] = {{start, 2}, {nullptr, 300}, {end, 1}},
                                 data[1] = {{end, 1}};
  const M3Hal_v1::descriptor settings{"TEST", 0x1'0000, 7, {0, 0x400, instructions}, {0x8000, 0x400, data}};
  M3Hal_v1 processor{settings, stream};
};

TEST_F(DisplayProcessor, LoadsAllPartsOfItsProgram) {
  registers.set(0x1'0000, 7);
  for (u64 place = 0; place < 0x1000; place += 4)
    registers.set(VelkoRegisterStream::kImmediateWriteOffset + place, 0xFF);
  EXPECT_EQ(processor.program_mems(true), GXV_OK);
  EXPECT_EQ(loaded(0), 1u);
  EXPECT_EQ(loaded(4), 2u);
  for (u64 word = 2; word < 302; ++word) EXPECT_EQ(loaded(4 * word), 0u) << word;
  EXPECT_EQ(loaded(4 * 302), 3u);
  EXPECT_EQ(loaded(4 * 303), 0xFFu);
  EXPECT_EQ(loaded(0x8000), 3u);
}

TEST_F(DisplayProcessor, RefusesProgramsForAnotherProcessorVersion) {
  registers.set(0x1'0000, 8);
  EXPECT_EQ(processor.program_mems(true), GXV_ERROR);
  EXPECT_EQ(loaded(0), 0u);
  EXPECT_EQ(processor.program_mems(false), GXV_OK);
  EXPECT_EQ(loaded(0), 1u);
}
}  // namespace
