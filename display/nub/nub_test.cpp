// needs: kernel/scheduler kernel/threads
#include "display/nub/nub.h"

#include <gtest/gtest.h>

#include "kernel/native/forever.h"
#include "kernel/native/registers.h"
#include "kernel/native/stopped.h"
#include "soc/storage.h"

namespace {
struct Nub : PYXAVNub {
  u32 getInterruptLine() const override { return 0; }
};

TEST(Nub, IdentifiesRegistersHiddenFromDebuggingTools) {
  native_skip_static_destructors();
  soc::RegisterStorage storage;
  const NativeRegisterWindow window(0x1000, 0x100, storage);
  KSQ_dev_handle handle({0x1000, 0x100, 1});
  constexpr u64 kHidden[] = {0x10, 8, 0x40, 4};
  Nub nub;
  nub.init(nullptr);
  nub.setPropertyByName("reg-nodebug-0", ZLKData::withBytes(std::as_bytes(std::span(kHidden))));
  nub.start(nullptr);
  EXPECT_THROW(nub.setRange(0, 0x100, 0), Stopped);
  nub.setDevHandle(&handle, 0);
  nub.setRange(0, 0x100, 0);

  for (const auto& [offset, is_hidden] :
       {std::pair{0xCu, false}, {0x10, true}, {0x17, true}, {0x18, false}, {0x40, true}})
    EXPECT_EQ(nub.regIsNoDebug(offset, 0), is_hidden) << offset;
  EXPECT_FALSE(nub.regIsRedacted(0x10, 0));

  nub.writeReg32(0x20, 0xFF00);
  nub.setBits(0x20, 3);
  nub.andBits(0x20, 0xFFF1);
  nub.writeField(0x20, 8, 0xF00, 5);
  EXPECT_EQ(nub.readReg32(0x20), 0xF501u);
  EXPECT_NO_THROW(nub.checkRange(0xFC, 4, "test", 0));
  EXPECT_THROW(nub.checkRange(0xFD, 4, "test", 0), Stopped);
  EXPECT_THROW(nub.checkRange(~u64{0}, 4, "test", 0), Stopped);
  EXPECT_THROW(nub.readReg32(0, 3), Stopped);
}
}  // namespace
