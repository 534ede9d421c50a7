#include "soc/core/data_cache.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>

#include "chip/memory_map.h"
#include "chip/probe.h"
#include "soc/assembler.h"
#include "soc/core/core.h"
#include "soc/probe.h"

namespace soc {
namespace {

constexpr u64 kTable = 0x1000, kData = 0x4000, kGigabyte = u64{1} << 30;

// A core that maps its memory as cached, and a second time as uncached one gigabyte higher. Programs find their data in
// x10 and the probe in x9.
struct Machine {
  explicit Machine(const std::string& source)
      : core({.data_cache = 1}), probe(core), ram(core.add_memory(chip::kRamAddress, 2 << 20)) {
    constexpr u64 kBlock = 1 << 10 | 3 << 8 | 1, kDevice = 1 << 2, kUncached = 2 << 2;
    const auto map_block = [this](u64 address, u64 to, u64 type) {
      const u64 entry = to / kGigabyte * kGigabyte | kBlock | type;
      std::memcpy(&ram[kTable + address / kGigabyte * 8], &entry, sizeof entry);
    };
    map_block(chip::kRamAddress, chip::kRamAddress, 0);
    map_block(chip::kRamAddress + kGigabyte, chip::kRamAddress, kUncached);
    map_block(chip::kProbeAddress, chip::kProbeAddress, kDevice);
    std::ranges::copy(assemble(R"(
      movz x9, #)" + std::to_string(chip::kProbeAddress >> 32) +
                               R"(, lsl #32
      movz x10, #)" + std::to_string(chip::kRamAddress >> 32) +
                               R"(, lsl #32
      add x1, x10, #0x1000
      add x10, x10, #0x4000
      msr ttbr0_el1, x1
      movz x1, #0x00FF
      movk x1, #0x44, lsl #16
      msr mair_el1, x1
      movz x1, #0x3519
      movk x1, #0x80, lsl #16
      movk x1, #2, lsl #32
      msr tcr_el1, x1
      isb
      mrs x1, sctlr_el1
      movz x2, #0x1005
      orr x1, x1, x2
      msr sctlr_el1, x1
      isb
      )" + source + "\nwfi"),
                      ram.begin());
    core.replace_unsupported_instructions(ram.first(kTable));
    core.add_device(chip::kProbeAddress, chip::kProbeRegistersSize, probe);
    core.start(chip::kRamAddress);
  }
  u32& data(u64 offset = 0) { return reinterpret_cast<u32&>(ram[kData + offset]); }

  Core core;
  FirmwareProbe probe;
  std::span<std::byte> ram;
};

TEST(DataCache, MemoryKeepsOldDataUntilTheCacheIsCleaned) {
  Machine machine(R"(
    mov w1, #1
    str w1, [x10]
    str w1, [x10, #64]
    dc cvac, x10
    str wzr, [x9])");
  machine.core.run_until(kMillisecond);
  EXPECT_EQ(machine.data(), 1u);
  EXPECT_EQ(machine.data(64), 0u);
}

TEST(DataCache, ReadsNewMemoryContentsAfterInvalidation) {
  Machine machine(R"(
    ldr w1, [x10]
    str wzr, [x9, #8]
    ldr w1, [x10]
    str w1, [x9]
    dc ivac, x10
    ldr w1, [x10]
    str w1, [x9])");
  machine.core.run_until(kMillisecond, [&] { return !machine.probe.values(8).empty(); });
  machine.data() = 7;
  machine.core.run_until(kMillisecond);
  EXPECT_EQ(machine.probe.values(0), (std::vector<u64>{0, 7}));
}

TEST(DataCache, UncachedMappingsBypassTheCache) {
  Machine machine(R"(
    mov x2, #0x40000000
    add x2, x2, x10
    mov w1, #5
    str w1, [x2]
    str wzr, [x9])");
  machine.core.run_until(kMillisecond);
  EXPECT_EQ(machine.data(), 5u);
}

}  // namespace
}  // namespace soc
