#include <gtest/gtest.h>

#include <cstring>

#include "host/image/loader.h"
#include "kernel/memory/heap_pools.h"
#include "soc/chip.h"
#include "tests/memory/words.h"

namespace {
constexpr u64 kGuard = 0x1122'3344'5566'7788;

struct Machine {
  explicit Machine(const char* name, Scenario scenario) : image("tests/memory/" + std::string(name)) {
    image.patches().set('STKG', kGuard);
    chip.probe.on_read = [=](u64, int) { return static_cast<u64>(scenario); };
    chip.core.inspector.name_of = [this](u64 at) { return image.symbols.function_at(at); };
    host::load(image, chip.core, soc::map::kRam);
  }

  u64 address(const char* symbol) const { return image.symbols.address(symbol).value(); }
  std::vector<u64> reported(Word what) const {
    std::vector<u64> values;
    for (const auto& word : chip.probe.words)
      if (word.offset == what) values.push_back(word.value);
    return values;
  }

  void run_until(Word what) {
    chip.start(soc::map::kRam);
    EXPECT_TRUE(chip.core.run_for(100 * soc::kMillisecond, [&] { return !reported(what).empty(); }))
        << chip.core.inspector.describe();
    for (const u64 line : reported(kFailed))
      ADD_FAILURE() << "the check in line " << line << " does not hold";
  }

  host::Image image;
  soc::Chip chip;
};

void expect_done(const char* image, std::initializer_list<Scenario> scenarios) {
  for (const Scenario scenario : scenarios) {
    SCOPED_TRACE(static_cast<int>(scenario));
    Machine(image, scenario).run_until(kDone);
  }
}

TEST(Memory, IsAllocatedFromTheImageAndFromRam) {
  expect_done("memory", {Scenario::allocations, Scenario::physical_pool});
}

TEST(Memory, OfTheHostIsAccessibleWhileItBelongsToTheFirmware) { expect_done("memory", {Scenario::cookies}); }

TEST(Memory, OfTheReleaseConfigurationMayMoveAtRandom) {
  for (const u32 random_pages : {0, 1000}) {
    Machine machine("release", Scenario::boot_pools);
    const u64 configuration = soc::map::kRam + machine.address("_ksq_local_boot_config");
    const auto field =
        machine.chip.core.memory(configuration + offsetof(LocalBootConfiguration, random_pages), 4);
    std::memcpy(field.data(), &random_pages, 4);
    machine.run_until(kDone);

    const u64 pools[] = {machine.address("__ksq_heap_start"), machine.address("boot_pool")};
    const auto allocated = machine.reported(kAddress);
    ASSERT_EQ(allocated.size(), 2u);
    if (random_pages == 0) {
      EXPECT_LT(allocated[0] - pools[0], 16384u);
      EXPECT_LT(allocated[1] - pools[1], 65536u);
    } else {
      EXPECT_EQ((allocated[0] - kHeapRegion) / 4096, kGuard % random_pages + 1 + 3);
      for (const u64 pool : pools)
        EXPECT_TRUE(machine.chip.core.inspector.at(pool + 4096).empty()) << "it lies elsewhere now";
    }
  }
}

TEST(Synchronisation, WorksBetweenThreads) {
  expect_done("threads", {Scenario::mutexes, Scenario::conditions, Scenario::once, Scenario::thread_storage});
}
}  // namespace
