#include "soc/core/core.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "soc/assembler.h"
#include "soc/memory_map.h"
#include "soc/probe.h"

namespace soc {
namespace {

constexpr u64 kRam = map::kRam;

// A core with a little memory and a probe, whose address every program finds in x9.
struct Machine {
  explicit Machine(const std::string& source, Core::Options options = {}) : core(options), probe(core) {
    load(source);
    core.add_device(map::kProbe, map::kProbeSize, probe);
    core.start(kRam);
  }

  void load(const std::string& source) {
    const std::vector<std::byte> program =
        assemble("ldr x9, =" + std::to_string(map::kProbe) + "\n" + source);
    std::ranges::copy(program, ram.begin());
  }
  std::vector<u64> values() const {
    std::vector<u64> values;
    for (const Probe::Word& word : probe.words) values.push_back(word.value);
    return values;
  }

  Core core;
  Probe probe;
  std::span<std::byte> ram = core.add_memory(kRam, 2 << 20);
};

TEST(Core, AnInstructionTakesANanosecondAndAnswersTakeNoTime) {
  Machine machine(R"(
    str wzr, [x9]
    nop
    nop
    ldr w1, [x9, #8]
    str w1, [x9]
    wfi)");
  machine.probe.on_read = [&](u64, int) {
    usleep(1000);
    return 7;
  };
  machine.core.run_until(kMicrosecond);
  ASSERT_EQ(machine.values(), (std::vector<u64>{0, 7}));
  EXPECT_EQ(machine.probe.words[0].time, 1);
  EXPECT_EQ(machine.probe.words[1].time, 5);
}

TEST(Core, AnInterruptStrikesAtAnyChosenInstruction) {
  Machine machine(R"(
    adr x1, vectors
    msr vbar_el1, x1
    msr daifclr, #2
    .rept 100
    nop
    .endr
  1: b 1b
    .balign 2048
  vectors:
    .org vectors + 0x280
    mrs x0, elr_el1
    str x0, [x9]
  2: wfi
    b 2b)");
  for (u64 instruction = 4; instruction < 100; ++instruction) {
    const Time start = machine.core.now();
    machine.core.start(kRam);
    machine.core.at(start + instruction, [&] { machine.core.set_irq(true); });
    machine.core.run_until(start + kMicrosecond);
    machine.core.set_irq(false);
    EXPECT_EQ(machine.probe.words.back().value, kRam + 4 * instruction);
    EXPECT_EQ(machine.probe.words.back().time, start + instruction + 1);
  }
}

}  // namespace
}  // namespace soc
