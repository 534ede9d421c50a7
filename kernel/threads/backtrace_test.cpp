#include "kernel/threads/backtrace.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include "kernel/memory/vm.h"

namespace {
constexpr u64 kCode = 0x1000, kCodeEnd = 0x2000;
u64 stack[32];
u64 address_of(u32 word) { return reinterpret_cast<u64>(&stack[word]); }
}  // namespace

bool _ksq_vm_is_readable(u64 address) { return address >= address_of(0) && address < address_of(32); }
bool _ksq_vm_is_executable(u64 address) { return address >= kCode && address < kCodeEnd; }

namespace {
using Calls = std::vector<u64>;

Calls walk(u64 frame_pointer, u32 capacity, KSQ_status expected = KSQ_ST_OK) {
  _ksq_thread_context frame{};
  frame.pc = 0x1800;
  frame.x[29] = frame_pointer;
  u64 output[8]{};
  u32 count = 99;
  EXPECT_EQ(_ksq_arch_backtrace(&frame, output, capacity, &count), expected);
  EXPECT_LE(count, capacity);
  return {output, output + count};
}

TEST(Backtrace, ReportsWhyACallChainIsIncomplete) {
  constexpr u64 kEnd = kEndOfCallChain + 0x55;  // the lowest byte does not matter
  const struct {
    std::vector<u64> frames;  // from word 0 on: address of the caller's frame, and return address
    Calls calls;              // expected entries behind the first one, which is the program counter
  } cases[] = {
      {{address_of(2), 0x1104, address_of(4), 0x1204, kEnd, 0x1304}, {0x1100, 0x1200}},
      {{address_of(2), 0x1104, 0, 0x1204}, {0x1100, 0x1200, kChainHasNullFrame}},
      {{3, 0x1104}, {0x1100, kChainHasBadFrame}},
      {{address_of(31), 0x1104}, {0x1100, kChainHasBadFrame}},  // only half of this frame is on the stack
      {{address_of(2), 0x3003}, {0x3000, kChainReturnsToData}},
      {{address_of(0), 0x1104}, {0x1100, 0x1100, 0x1100, 0x1100, 0x1100, 0x1100, kChainTooLong}},
  };
  for (const auto& [frames, calls] : cases) {
    std::ranges::copy(frames, stack);
    Calls expected = calls;
    expected.insert(expected.begin(), 0x1800);
    EXPECT_EQ(walk(address_of(0), 8), expected);
  }
  EXPECT_EQ(walk(kEndOfCallChain, 8), Calls{0x1800}) << "a thread that has yet to run";
}

TEST(Backtrace, RejectsABufferThatIsTooSmall) {
  std::ranges::copy(Calls{address_of(0), 0x1104}, stack);
  EXPECT_EQ(walk(address_of(0), 0, KSQ_ST_TOO_SMALL), Calls{});
  EXPECT_EQ(walk(address_of(0), 1, KSQ_ST_TOO_SMALL), Calls{kChainTooLong});
  EXPECT_EQ(walk(address_of(0), 2), (Calls{0x1800, kChainTooLong}));
}
}  // namespace
