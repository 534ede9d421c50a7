#include <gtest/gtest.h>

#include <cstring>

#include "kernel/core/translation.h"
#include "kernel/memory/mapping.h"
#include "kernel/protocol/crashlog_format.h"
#include "kernel/protocol/image_information.h"
#include "tests/boot/machine.h"

namespace {

struct Starter : Machine {
  using Machine::Machine;

  // Fails if the image does not reach main().
  testing::AssertionResult start() {
    load();
    return restart();
  }
  testing::AssertionResult restart() {
    run();
    return run_until(kDone);
  }

  void expect_initialised_memory() const {
    EXPECT_EQ(reported(kInitialised), std::vector{kInitialValue});
    EXPECT_EQ(reported(kCleared), std::vector<u64>{0});
    EXPECT_EQ(reported(kConstructed), (std::vector<u64>{1, 2, 3}));
    EXPECT_EQ(reported(kNullPage), std::vector<u64>{0});
    EXPECT_EQ(reported(kCodeAttributes), std::vector<u64>{kCodeMappingFlags});
    EXPECT_EQ(reported(kDataAttributes), std::vector<u64>{kDataMappingFlags});
    EXPECT_EQ(reported(kStackGuard), std::vector{kGuardValue});
  }
};

TEST(Start, ReachesMainFromAnyPhysicalAddress) {
  // Physical addresses below, inside and above the image's virtual address range
  for (const u64 address : {u64{0}, u64{0x1000}, u64{0x2000}, u64{0x7000}, u64{0x40000}, kMegabyte,
                            0x4000'0000 + u64{0x3000}, chip::kRamAddress}) {
    Starter machine("start", address);
    ASSERT_TRUE(machine.start()) << std::hex << address;
    machine.expect_initialised_memory();
  }
}

// The image is loaded to a physical address that is also the virtual address of its trap page. When the bootstrap
// enables the MMU, this address suddenly refers to the trap page, which the bootstrap must not execute.
TEST(Start, ContinuesWithTheRightCodeAfterEnablingTheMmu) {
  const u64 trap = Starter("start").image.symbols.address("trap_page").value();
  Starter machine("start", trap);
  ASSERT_TRUE(machine.start());
}

TEST(Start, SupportsAllConfigurationsOfAddressTranslation) {
  for (const char* name : {"large_pages", "large_space", "one_space", "upper_space"})
    for (const u64 address : {u64{0}, u64{0x4000}, u64{0x8000}, chip::kRamAddress}) {
      Starter machine(name, address);
      ASSERT_TRUE(machine.start()) << name << std::hex << address;
      machine.expect_initialised_memory();
    }
}

TEST(Start, AcceptsAnImageWithItsOwnEntryPoint) {
  Starter machine("own_entry");
  machine.load();
  machine.chip.start(machine.address + machine.image.symbols.address("own_entry").value());
  ASSERT_TRUE(machine.run_until(kDone));
  machine.expect_initialised_memory();
}

TEST(Start, StopsWhenMainReturns) {
  Starter machine("start");
  ASSERT_TRUE(machine.start());
  machine.chip.core.run_for(soc::kMillisecond);
  EXPECT_EQ(machine.at<u32>("_ksq_stop_code"), u32{KSQ_STOP_MAIN_RETURNED});
}

TEST(Start, ClearsTheRangeThatTheLoaderSpecifies) {
  Starter machine("start");
  const auto address = [&](const char* symbol) { return machine.image.symbols.address(symbol).value(); };
  machine.image.patches().set('DSZS', address("__ksq_exc_stack"));
  machine.image.patches().set('DSZL', address("__ksq_data_end") - address("__ksq_exc_stack"));
  ASSERT_TRUE(machine.start());
  machine.expect_initialised_memory();
  EXPECT_EQ(machine.at("__ksq_exc_stack"), 0);
  EXPECT_EQ(machine.at("__ksq_init_stack"), kUntouchedStack) << "the start-up stack is in use";
}

// The loader can put the data segment elsewhere; the bootstrap then copies its initial content there.
TEST(Start, CopiesTheContentOfASeparateDataSegment) {
  constexpr u64 kElsewhere = 8 * kMegabyte;
  for (const bool is_mapped : {false, true}) {
    Starter machine("start");
    const auto address = [&](const char* symbol) { return machine.image.symbols.address(symbol).value(); };
    const u64 data = address("__ksq_data_start"), content = address("__ksq_data_content");
    machine.image.patches().set('DSRL', 1);
    machine.image.patches().set('DSCL', content);
    if (is_mapped) machine.image.patches().set('DSVS', address("__ksq_heap_start"));
    machine.load();
    machine.at("_UUID", offsetof(ImageInformation, data_load_address)) = machine.address + kElsewhere;
    if (is_mapped) {
      const auto from = machine.chip.ram.subspan(data, content);
      std::ranges::copy(from, machine.chip.ram.begin() + kElsewhere + address("__ksq_heap_start") - data);
      std::ranges::fill(from, std::byte{0xA7});
    }
    ASSERT_TRUE(machine.restart());
    machine.expect_initialised_memory();
  }
}

// The settings are in the implementation-defined registers S3_0_C15_C0_0 and S3_0_C15_C0_1.
TEST(Start, ConfiguresTheCoreByItsType) {
  constexpr u64 kHints = 1, kVectors = 2, kCommon = 0xC, kSecondType = 0x30;
  struct Settings {
    u64 execution, pages;
  };
  const auto expected = [](u32 type, bool ignores_hints, bool single_vectors) -> Settings {
    if (type == 7 || type == 8 || type > 12) return {0, 0};
    const u64 hints = ignores_hints ? kHints : 0;
    if (type == 2) return {kCommon | kSecondType | hints, 1};
    if (type == 9) return {kCommon | hints, 1};
    if (type == 10) return {kCommon | hints | (single_vectors ? kVectors : 0), 1};
    return {0, 1};
  };
  for (u32 type = 2; type <= 14; ++type)
    for (const u32 flags : {0, 1, 2}) {
      Starter machine("start", chip::kRamAddress, 0, type);
      machine.image.patches().set('IGNT', flags & 1);
      machine.image.patches().set('SNeo', flags >> 1);
      ASSERT_TRUE(machine.start()) << type;
      const Settings settings = expected(type, flags & 1, flags >> 1);
      EXPECT_EQ(machine.chip.core.system_register(0, 15, 0, 0), settings.execution) << type << ", " << flags;
      EXPECT_EQ(machine.chip.core.system_register(0, 15, 0, 1), settings.pages) << type;
    }
}

TEST(Start, AbortsOnUnknownCoresAndInvalidSettings) {
  const auto expect_abort = [](Starter& machine) {
    EXPECT_FALSE(machine.start());
    EXPECT_EQ(machine.at<u32>("_ksq_stop_code"), u32{KSQ_STOP_ABORT});
  };
  Starter unknown_core("start", chip::kRamAddress, 0, 15);
  expect_abort(unknown_core);
  Starter patched_private_space("upper_space");
  patched_private_space.image.patches().set('PTVB', 0xFFFF'FFFF'0000'0000);
  patched_private_space.image.patches().set('T1Ps', 0x1000'0000);
  expect_abort(patched_private_space);
}

TEST(Start, RestartedCoreHaltsIfItHasNoSavedState) {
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
