#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>

#include "host/image_path.h"
#include "host/loader.h"
#include "kernel/boot/translation.h"
#include "kernel/protocol/crashlog_format.h"
#include "kernel/protocol/image_information.h"
#include "soc/chip.h"
#include "tests/boot/words.h"

namespace {

constexpr u64 kGuardValue = 0x1122'3344'5566'7788, kMegabyte = 1 << 20;

// A chip whose memory holds garbage, as after a warm start of the whole system.
struct Machine {
  explicit Machine(const std::string& name, u64 address = soc::map::kRam)
      : image(host::image_path("tests/boot/" + name)),
        load_address(address),
        chip({.ram = address & -2 * kMegabyte}) {
    std::ranges::fill(chip.ram.first(4 * kMegabyte), std::byte{0xA5});
    image.patches().set('STKG', kGuardValue);
  }

  // Whether main() was reached.
  bool start() {
    host::load(image, chip.core, load_address);
    return restart();
  }
  bool restart() {
    chip.probe.words.clear();
    chip.start(load_address);
    return chip.core.run_for(10 * soc::kMillisecond, [&] { return !reported(kDone).empty(); });
  }

  std::vector<u64> reported(Word what) const {
    std::vector<u64> values;
    for (const auto& word : chip.probe.words)
      if (word.offset == what) values.push_back(word.value);
    return values;
  }

  // What the image has at a symbol of its own, or behind it, while its data segment lies where it was linked to.
  template <typename Value = u64>
  Value& at(const char* symbol, u64 offset = 0) {
    const u64 place = image.symbols.address(symbol).value() - image.segment("__TEXT").address + load_address;
    return *reinterpret_cast<Value*>(chip.core.memory(place + offset, sizeof(Value)).data());
  }

  void expect_initialised_memory() const {
    EXPECT_EQ(reported(kInitialised), std::vector{kInitialValue});
    EXPECT_EQ(reported(kCleared), std::vector<u64>{0});
    EXPECT_EQ(reported(kConstructed), (std::vector<u64>{1, 2, 3}));
    EXPECT_EQ(reported(kNullPage), std::vector<u64>{0});
    EXPECT_EQ(reported(kStackGuard), std::vector{kGuardValue});
  }

  host::Image image;
  const u64 load_address;
  soc::Chip chip;
};

TEST(Start, ReachesMainFromAnyPhysicalAddress) {
  // In front of, inside and behind the addresses that the image has virtually
  for (const u64 address : {u64{0}, u64{0x1000}, u64{0x2000}, u64{0x7000}, u64{0x40000}, kMegabyte,
                            0x4000'0000 + u64{0x3000}, soc::map::kRam}) {
    Machine machine("start", address);
    ASSERT_TRUE(machine.start()) << std::hex << address << '\n' << machine.chip.core.inspector.describe();
    machine.expect_initialised_memory();
  }
}

TEST(Start, MakesEveryKindOfTranslationSpace) {
  for (const char* name : {"large_pages", "large_space", "one_space", "upper_space"})
    for (const u64 address : {u64{0}, u64{0x4000}, u64{0x8000}, soc::map::kRam}) {
      Machine machine(name, address);
      ASSERT_TRUE(machine.start()) << name << std::hex << address << '\n'
                                   << machine.chip.core.inspector.describe();
      machine.expect_initialised_memory();
    }
}

TEST(Start, StopsWhenMainReturns) {
  Machine machine("start");
  ASSERT_TRUE(machine.start());
  machine.chip.core.run_for(soc::kMillisecond);
  EXPECT_EQ(machine.at<u32>("_ksq_stop_code"), u32{KSQ_STOP_MAIN_RETURNED});
}

}  // namespace
