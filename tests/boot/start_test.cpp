#include <gtest/gtest.h>

#include <cstring>

#include "kernel/boot/translation.h"
#include "kernel/protocol/crashlog_format.h"
#include "kernel/protocol/image_information.h"
#include "tests/boot/machine.h"

namespace {

constexpr u64 kUntouchedStack = 0x4B43'4154'5351'534B;  // "KSQSTACK"

struct Starter : Machine {
  using Machine::Machine;

  // Whether main() was reached.
  bool start() {
    load();
    return restart();
  }
  bool restart() {
    run();
    return run_until(kDone);
  }

  void expect_initialised_memory() const {
    EXPECT_EQ(reported(kInitialised), std::vector{kInitialValue});
    EXPECT_EQ(reported(kCleared), std::vector<u64>{0});
    EXPECT_EQ(reported(kConstructed), (std::vector<u64>{1, 2, 3}));
    EXPECT_EQ(reported(kNullPage), std::vector<u64>{0});
    EXPECT_EQ(reported(kStackGuard), std::vector{kGuardValue});
  }
};

TEST(Start, ReachesMainFromAnyPhysicalAddress) {
  // In front of, inside and behind the addresses that the image has virtually
  for (const u64 address : {u64{0}, u64{0x1000}, u64{0x2000}, u64{0x7000}, u64{0x40000}, kMegabyte,
                            0x4000'0000 + u64{0x3000}, soc::map::kRam}) {
    Starter machine("start", address);
    ASSERT_TRUE(machine.start()) << std::hex << address << '\n' << machine.chip.core.inspector.describe();
    machine.expect_initialised_memory();
  }
}

TEST(Start, MakesEveryKindOfTranslationSpace) {
  for (const char* name : {"large_pages", "large_space", "one_space", "upper_space"})
    for (const u64 address : {u64{0}, u64{0x4000}, u64{0x8000}, soc::map::kRam}) {
      Starter machine(name, address);
      ASSERT_TRUE(machine.start()) << name << std::hex << address << '\n'
                                   << machine.chip.core.inspector.describe();
      machine.expect_initialised_memory();
    }
}

TEST(Start, ReachesMainFromAnEntryThatSkipsTheTranslationTables) {
  Starter machine("own_entry");
  machine.load();
  machine.chip.start(machine.load_address + machine.image.symbols.address("own_entry").value());
  ASSERT_TRUE(machine.run_until(kDone)) << machine.chip.core.inspector.describe();
  machine.expect_initialised_memory();
}

TEST(Start, StopsWhenMainReturns) {
  Starter machine("start");
  ASSERT_TRUE(machine.start());
  machine.chip.core.run_for(soc::kMillisecond);
  EXPECT_EQ(machine.at<u32>("_ksq_stop_code"), u32{KSQ_STOP_MAIN_RETURNED});
}

TEST(Start, ClearsTheRangeThatTheLoaderNames) {
  Starter machine("start");
  const auto address = [&](const char* symbol) { return machine.image.symbols.address(symbol).value(); };
  machine.image.patches().set('DSZS', address("__ksq_exc_stack"));
  machine.image.patches().set('DSZL', address("__ksq_data_end") - address("__ksq_exc_stack"));
  ASSERT_TRUE(machine.start());
  machine.expect_initialised_memory();
  EXPECT_EQ(machine.at("__ksq_exc_stack"), 0);
  EXPECT_EQ(machine.at("__ksq_init_stack"), kUntouchedStack) << "the start-up stack is in use";
}

// The loader gives the data segment memory of its own; the bootstrap fetches the content.
TEST(Start, FetchesTheContentOfASeparateDataSegment) {
  constexpr u64 kElsewhere = 8 * kMegabyte;
  for (const bool is_mapped : {false, true}) {
    Starter machine("start");
    const auto address = [&](const char* symbol) { return machine.image.symbols.address(symbol).value(); };
    const u64 data = address("__ksq_data_start"), content = address("__ksq_data_content");
    machine.image.patches().set('DSRL', 1);
    machine.image.patches().set('DSCL', content);
    if (is_mapped) machine.image.patches().set('DSVS', address("__ksq_heap_start"));
    machine.load();
    machine.at("_UUID", offsetof(ImageInformation, data_load_address)) = machine.load_address + kElsewhere;
    if (is_mapped) {
      const auto from = machine.chip.ram.subspan(data, content);
      std::ranges::copy(from, machine.chip.ram.begin() + kElsewhere + address("__ksq_heap_start") - data);
      std::ranges::fill(from, std::byte{0xA5});
    }
    ASSERT_TRUE(machine.restart()) << machine.chip.core.inspector.describe();
    machine.expect_initialised_memory();
  }
}

TEST(Start, AStartedCoreDoesNotStartAgain) {
  Starter machine("start");
  ASSERT_TRUE(machine.start());
  EXPECT_FALSE(machine.restart()) << "no state was saved";

  machine.at("_arm_resume_flag") = KSQ_RESUME_SPENT;
  std::vector<std::byte> before(machine.image.memory_size());
  std::memcpy(before.data(), machine.chip.ram.data(), before.size());
  EXPECT_FALSE(machine.restart());
  EXPECT_EQ(std::memcmp(before.data(), machine.chip.ram.data(), before.size()), 0)
      << "it was to touch nothing";
}

}  // namespace
