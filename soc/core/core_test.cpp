#include "soc/core/core.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <ctime>
#include <fstream>
#include <stdexcept>
#include <thread>

#include "chip/memory_map.h"
#include "chip/probe.h"
#include "soc/assembler.h"
#include "soc/probe.h"

namespace soc {
namespace {

using Values = std::vector<u64>;

// A core with 2 MB of memory and a probe. The probe is a simulated device that records all words that the core stores
// there; each program finds its address in x9.
struct Machine {
  explicit Machine(const std::string& source, Core::Options options = {}, u64 address = chip::kRamAddress)
      : core(options), probe(core), ram(core.add_memory(address, 2 << 20)), entry(address) {
    std::ranges::copy(
        assemble("movz x9, #" + std::to_string(chip::kProbeAddress >> 32) + ", lsl #32\n" + source),
        ram.begin());
    core.replace_unsupported_instructions(ram);
    core.add_device(chip::kProbeAddress, chip::kProbeRegistersSize, probe);
    core.start(entry);
  }

  Values values() const {
    Values values;
    for (const FirmwareProbe::Word& word : probe.words) values.push_back(word.value);
    return values;
  }

  Core core;
  FirmwareProbe probe;
  std::span<std::byte> ram;
  u64 entry;
};

std::string error_of(Machine& machine) {
  try {
    machine.core.run_until(kSecond);
  } catch (const std::exception& error) {
    return error.what();
  }
  return "none";
}

TEST(Core, EachInstructionTakesOneNanosecond) {
  // Reading the probe's register takes a millisecond of real time, which must not affect the core's clock.
  const char* const instructions[] = {"nop",
                                      "fmul d0, d1, d2",
                                      "ldr x1, [x10]",  // memory
                                      "ldr w1, [x9, #8]",
                                      "str w1, [x9, #16]",
                                      "mrs x1, cntpct_el0",
                                      "msr cntp_cval_el0, x1",
                                      "mrs x1, s3_1_c15_c1_0",
                                      "mrs x1, aidr_el1"};
  for (const std::string instruction : instructions) {
    Machine machine("adr x10, .\nmov x1, #0x300000\nmsr cpacr_el1, x1\nstr wzr, [x9]\n" + instruction + "\n" +
                    instruction + "\nnop\nstr wzr, [x9]\nwfi");
    machine.probe.on_read = [&](u64, int) {
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
      return 7;
    };
    machine.core.run_until(kMicrosecond);
    ASSERT_GE(machine.probe.words.size(), 2u) << instruction;
    EXPECT_EQ(machine.probe.words.front().time, 4u) << instruction;
    EXPECT_EQ(machine.probe.words.back().time, 8u) << instruction;
  }
}

TEST(Core, InterruptsCanOccurAtAnyInstruction) {
  // Plain instructions and register accesses alternate, so that interrupts are tested before and after both.
  Machine machine(R"(
    adr x1, vectors
    msr vbar_el1, x1
    msr daifclr, #2
    .rept 50
    nop
    ldr w1, [x9]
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
    machine.core.start(machine.entry);
    machine.core.at(start + instruction, [&] { machine.core.set_irq(true); });
    machine.core.run_until(start + kMicrosecond);
    machine.core.set_irq(false);
    EXPECT_EQ(machine.probe.words.back().value, machine.entry + 4 * instruction);
    EXPECT_EQ(machine.probe.words.back().time, start + instruction + 1);
  }
}

// Also checks that `wfi` ends even if the interrupt is masked, or was pending before.
TEST(Core, UsesTheVectorOfEachKindOfInterrupt) {
  struct {
    void (*raise)(Core&);
    u64 vector, pending;
    Time moment = kMicrosecond;
  } const cases[] = {{[](Core& core) { core.set_irq(true); }, 0x280, 0x80},
                     {[](Core& core) { core.set_fiq(true); }, 0x300, 0x40},
                     {[](Core& core) { core.raise_serror(); }, 0x380, 0x100},
                     {[](Core& core) { core.raise_serror(); }, 0x380, 0x100, 1}};
  for (const auto& [raise, vector, pending, moment] : cases) {
    Machine machine(R"(
      adr x1, vectors
      msr vbar_el1, x1
      wfi
      mrs x1, isr_el1
      str w1, [x9]
      msr daifclr, #7
      b .
      .balign 2048
    vectors:
      .rept 16
      mov w1, #(. - vectors)
      str w1, [x9]
      mrs x1, isr_el1
      str w1, [x9]
      b .
      .balign 128
      .endr)");
    machine.core.at(moment, [&] { raise(machine.core); });
    machine.core.run_until(2 * kMicrosecond);
    EXPECT_EQ(machine.values(), (Values{pending, vector, pending == 0x100 ? 0 : pending})) << moment;
  }
}

TEST(Core, TimerFiresAtTheExactTick) {
  Machine machine(R"(
    mov x1, #240
    msr cntp_cval_el0, x1
    mov x1, #1
    msr cntp_ctl_el0, x1
    wfi
    mrs x1, cntpct_el0
    str x1, [x9]
    mrs x1, cntp_ctl_el0
    str x1, [x9]
    b .)");
  machine.core.timer_line = [&](bool level) { machine.core.set_irq(level); };
  machine.core.run_until(20 * kMicrosecond);
  EXPECT_EQ(machine.values(), (Values{240, 5}));
  EXPECT_EQ(machine.probe.words[0].time, 10 * kMicrosecond + 1);
}

TEST(Core, AccessesRegistersInAllWidths) {
  struct {
    const char* load;
    u64 result;
  } const cases[] = {{"ldrb w1, [x9, #8]", 0x88},
                     {"ldrh w1, [x9, #8]", 0x9988},
                     {"ldr w1, [x9, #8]", 0xBBAA9988},
                     {"ldr x1, [x9, #8]", 0xFFEEDDCCBBAA9988},
                     {"ldrsb w1, [x9, #8]", 0xFFFFFF88},
                     {"ldrsh x1, [x9, #8]", 0xFFFFFFFFFFFF9988},
                     {"ldrsw x1, [x9, #8]", 0xFFFFFFFFBBAA9988}};
  for (const auto& [load, result] : cases) {
    Machine machine(std::string(load) + "\nstrb w1, [x9]\nstrh w1, [x9]\nstr w1, [x9]\nstr x1, [x9]\nwfi");
    machine.probe.on_read = [](u64, int) { return 0xFFEEDDCCBBAA9988; };
    machine.core.run_until(kMicrosecond);
    EXPECT_EQ(machine.values(), (Values{result & 0xFF, result & 0xFFFF, result & 0xFFFFFFFF, result}))
        << load;
  }
}

TEST(Core, RestartsWithItsMemoryAfterAPowerDown) {
  Machine machine(R"(
    adr x1, count
    ldr w2, [x1]
    add w2, w2, #1
    str w2, [x1]
    str x2, [x9]
    str x0, [x9]
    mrs x3, sctlr_el1
    str x3, [x9]
    orr x3, x3, #4
    msr sctlr_el1, x3
    wfi
    str x3, [x9]
    b .
  count: .word 0)");
  machine.core.on_wait = [] { return SleepMode::off; };
  machine.core.run_until(kSecond);
  EXPECT_TRUE(machine.core.is_off());
  machine.core.set_irq(true);
  machine.core.run_until(2 * kSecond);
  machine.core.set_irq(false);
  const Values first = machine.values();
  ASSERT_EQ(first.size(), 3u);
  EXPECT_EQ(first[0], 1u);

  machine.core.start(machine.entry, 0x1234);
  machine.core.run_until(3 * kSecond);
  EXPECT_EQ(machine.values(), (Values{1, first[1], first[2], 2, 0x1234, first[2]}));
  EXPECT_EQ(machine.probe.words[3].time, 2 * kSecond + 5);
}

TEST(Core, InterruptsWakeACoreThatHasLostItsRegisters) {
  for (const bool keeps : {true, false}) {
    Machine machine("mrs x1, aidr_el1\nstr w1, [x9]\nwfi\nmov w1, #1\nstr w1, [x9]\nb .",
                    {.retention = keeps});
    machine.core.on_wait = [&] { return keeps ? SleepMode::retention : SleepMode::power_gated; };
    machine.core.at(kSecond, [&] { machine.core.set_irq(true); });
    machine.core.run_until(kSecond + 10);
    EXPECT_EQ(machine.values(), keeps ? (Values{0xC, 1}) : (Values{0, 0, 1}));
    EXPECT_EQ(machine.probe.words[1].time, kSecond + (keeps ? 1 : 2));
  }
}

TEST(Core, AdvancesToTheNextEventDuringAnEndlessWaitLoop) {
  Machine machine("1: wfi\nb 1b");
  machine.core.set_irq(true);
  machine.core.raise_serror();
  u32 events = 0;
  for (Time time = kSecond; time < kSecond * 100; time += kSecond) machine.core.at(time, [&] { ++events; });
  machine.core.run_until(100 * kSecond);
  EXPECT_EQ(events, 99u);
}

TEST(Core, RunsAtAnyPhysicalAddress) {
  for (const u64 address : {u64{0}, u64{0x60'0000}, u64{0x7F'FFE0'0000}, u64{0xFF'FFE0'0000}}) {
    Machine machine("adr x1, .\nstr x1, [x9]\nwfi", {}, address);
    machine.core.run_until(kMicrosecond);
    EXPECT_EQ(machine.values(), (Values{address + 4}));
    EXPECT_EQ(machine.core.memory(address + 8, 4).data(), machine.ram.data() + 8);
    EXPECT_TRUE(machine.core.memory(address + (1 << 20), 2 << 20).empty());
  }
}

TEST(Core, DescribesTheCauseAndPlaceOfFaults) {
  struct {
    const char *source, *error;
  } const cases[] = {
      {"mov x1, #0x1000\nhere: ldr w2, [x1]", "no device at 0x1000"},
      {"here: ldp w1, w2, [x9]",
       "not a single plain load or store, or outside memory: access to 0x3000000000"},
      {"mov x1, #0x1000\nmov x30, #0x11\nbr x1", "instruction fetch outside memory, at 0x1000"},
      {"here: ldr w2, [x9]", "the model's own (access to 0x3000000000)"},
      {"here: b here", "no wait for an interrupt since 0 ns"},
      {"mov x1, #0xFFFFFFFFFFFFF000\nmsr vbar_el1, x1\nhere: udf #0",
       "the exception vectors cause exceptions themselves"},
      {"adr x1, vectors\nmsr vbar_el1, x1\nhere: udf #0\n.balign 2048\nvectors: .zero 2048",
       "the exception vectors cause exceptions themselves"},
  };
  for (const auto& [source, error] : cases) {
    // Two stack frames, whose return addresses follow the calls at 0x111 and 0x222, then the fault.
    Machine machine(R"(
      adr x29, outer
      adr x30, .
      b start
      .balign 8
    outer: .quad 1, 0x226
    inner: .quad 0, 0x115
    start:
      adr x1, outer
      adr x29, inner
      str x1, [x29]
    )" + std::string(source));
    machine.probe.on_read = [](u64, int) -> u64 { throw std::runtime_error("the model's own"); };
    machine.core.inspector.name_of = [](u64 address) { return address == 0x111 ? "caller" : ""; };
    const std::string text = error_of(machine);
    EXPECT_EQ(text.substr(0, text.find('\n')), error);
    EXPECT_NE(text.find("0x111 caller\n  0x222"), text.npos) << text;
  }
}

TEST(Core, SeveralCoresDoNotInfluenceEachOther) {
  const std::string source = "1: ldr w1, [x9]\nadd w2, w2, w1\nstr w2, [x9]\nb 1b";
  Machine alone(source), one(source), other(source);
  for (Machine* machine : {&alone, &one, &other})
    machine->probe.on_read = [machine](u64, int) { return machine->core.now(); };
  for (Time time = 0; time < 10 * kMicrosecond; time += 777) {
    one.core.run_until(time);
    other.core.run_until(time + 300);
  }
  for (Machine* machine : {&alone, &one, &other}) machine->core.run_until(10 * kMicrosecond);
  EXPECT_EQ(one.values(), alone.values());
  EXPECT_EQ(other.values(), alone.values());
}

// Returns the processor time of all emulators that this thread has started.
std::chrono::nanoseconds processor_time() {
  std::chrono::nanoseconds sum{};
  std::ifstream children("/proc/thread-self/children");
  for (int process; children >> process;) {
    clockid_t clock;
    timespec time;
    if (clock_getcpuclockid(process, &clock) != 0 || clock_gettime(clock, &time) != 0) continue;
    sum += std::chrono::seconds(time.tv_sec) + std::chrono::nanoseconds(time.tv_nsec);
  }
  return sum;
}

// While no simulated core runs, its emulator must leave the processor of the PC to other tests.
TEST(Core, UsesNoProcessorTimeBetweenRuns) {
  using namespace std::chrono_literals;
  for (const bool is_interrupted : {false, true}) {
    Machine machine("1: b 1b");
    machine.core.run_until(kMicrosecond);
    machine.core.set_irq(is_interrupted);
    machine.core.run_until(2 * kMicrosecond);
    std::this_thread::sleep_for(50ms);
    const auto before = processor_time();
    EXPECT_GT(before, 0ns);
    std::this_thread::sleep_for(200ms);
    EXPECT_LT(processor_time() - before, 10ms) << is_interrupted;
  }
}

// The emulator keeps its translations of the firmware's code for later cores. It must not use them if a later core has
// different code at the same address.
TEST(Core, InheritsNoStateFromAPreviousCore) {
  const auto run = [](const std::string& source) {
    Machine machine(source);
    for (std::size_t i = 0x10000; i < machine.ram.size(); i += 4096) EXPECT_EQ(machine.ram[i], std::byte{0});
    machine.core.run_until(kMicrosecond);
    machine.ram[0x20000] = std::byte{1};
    return machine.values();
  };
  const std::string patches_itself = R"(
    adr x1, patched
    ldr w2, [x1, #4]
    str w2, [x1]
    ic iallu
    dsb sy
    isb
  patched:
    mov w3, #1
    mov w3, #2
    str w3, [x9]
    wfi)";
  const std::string plain =
      "mov w3, #3\nstr w3, [x9]\nmrs x3, tpidr_el1\nstr x3, [x9]\nmsr tpidr_el1, x9\nwfi";
  const Values first = run(plain);
  for (int round = 0; round < 3; ++round) {
    EXPECT_EQ(run(patches_itself), Values{2});
    EXPECT_EQ(run(plain), first);
    EXPECT_EQ(run("mov w3, #4\nstr w3, [x9]\nwfi"), Values{4});
  }
}

}  // namespace
}  // namespace soc
