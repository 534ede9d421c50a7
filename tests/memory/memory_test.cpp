#include <gtest/gtest.h>

#include "kernel/memory/heap_pools.h"
#include "tests/machine.h"
#include "tests/memory/words.h"

namespace {
constexpr u64 kGuard = 0x1122'3344'5566'7788;

struct Machine : ProbedMachine {
  explicit Machine(const char* name, Scenario scenario)
      : ProbedMachine("tests/memory/" + std::string(name), static_cast<u64>(scenario)) {
    image.patches().set('STKG', kGuard);
    load();
  }

  void finish() {
    run();
    EXPECT_TRUE(run_until(kDone));
    for (const u64 line : reported(kFailed))
      ADD_FAILURE() << "the check in line " << line << " does not hold";
  }
};

void expect_done(const char* image, std::initializer_list<Scenario> scenarios) {
  for (const Scenario scenario : scenarios) {
    SCOPED_TRACE(static_cast<int>(scenario));
    Machine(image, scenario).finish();
  }
}

TEST(Memory, MallocAndFreeWorkInTheHeapAndInAddedRam) {
  expect_done("memory", {Scenario::allocations, Scenario::physical_pool});
}

TEST(Memory, OfTheHostIsAccessibleOnlyWhileRegistered) { expect_done("memory", {Scenario::cookies}); }

TEST(Memory, HeapPoolsCanHaveRandomAddresses) {
  for (const u32 random_pages : {0, 1000}) {
    Machine machine("release", Scenario::boot_pools);
    machine.at<LocalBootConfiguration>("_ksq_local_boot_config").random_pages = random_pages;
    machine.finish();

    const auto& symbols = machine.image.symbols;
    const u64 pools[] = {*symbols.address("__ksq_heap_start"), *symbols.address("boot_pool")};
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

TEST(Synchronisation, C11FunctionsBlockAndWakeThreads) {
  expect_done("threads", {Scenario::mutexes, Scenario::conditions, Scenario::once, Scenario::thread_storage});
}
}  // namespace
