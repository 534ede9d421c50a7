#include "soc/chip.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "soc/assembler.h"

namespace soc {
namespace {

// Firmware that returns every message to its sender in the interrupt handler: to the host through the host's queues, to
// a peer through the window of its link.
std::string echo(const std::string& at_start = "") {
  return R"(
    ldr x20, =0x218c00000         // wrapper
    add x21, x20, #0x4000         // mailbox
    ldr x22, =0xf1510000          // the window of link 2
    ldr x23, =0x218800000         // control block
    adr x1, vectors
    msr vbar_el1, x1
    mov w1, #0x10                 // messages from the host
    movk w1, #0x40, lsl #16       // and from link 2
    str w1, [x21, #0x104]
  )" + at_start +
         R"(
    msr daifclr, #2
  1:wfi
    b 1b
    .balign 2048
  vectors:
    .org vectors + 0x280
    ldr w1, [x20, #0x81c]
    cmp w1, #0x40000
    b.ne peer
    ldr x2, [x21, #0x810]
    ldr x3, [x21, #0x818]
    str x2, [x21, #0x820]
    str x3, [x21, #0x828]
    eret
  peer:
    ldr x2, [x21, #0x870]
    ldr x3, [x21, #0x878]
    str x2, [x22, #0x800]
    str x3, [x22, #0x808]
    eret)";
}

struct Echoing : Chip {
  explicit Echoing(const std::string& at_start = "") {
    std::ranges::copy(assemble(echo(at_start)), ram.begin());
    core.replace_unsupported_instructions(ram);
    start(chip::kRamAddress);
  }
};

TEST(Chip, FirmwareCanAnswerMessagesInItsInterruptHandler) {
  Echoing chip;
  Time answered = 0;
  chip.host.on_message([&] { answered = chip.core.now(); });
  chip.core.at(kMillisecond, [&] {
    chip.host.send({0x1234, 32});
    chip.host.send({0x5678, 33});
    chip.link(2).peer.send({0x9ABC, 34});
  });
  ASSERT_TRUE(chip.core.run_until(kSecond, [&] { return answered != 0; }));
  EXPECT_EQ(answered, kMillisecond + 6);  // the handler takes six instructions until it sends the answer
  EXPECT_EQ(chip.host.receive(), (Message{0x1234, 32}));
  EXPECT_EQ(chip.host.receive(), std::nullopt);

  chip.core.run_for(kMicrosecond);
  EXPECT_EQ(chip.host.receive(), (Message{0x5678, 33}));
  EXPECT_EQ(chip.link(2).peer.receive(), (Message{0x9ABC, 34}));
}

TEST(Chip, DisabledCorePowersDownDespitePendingMessages) {
  Echoing chip(R"(
    cbnz x0, 2f                   // only the first start disables the core
    add x23, x23, #0x150000
    mov x1, #1 << 37
    str x1, [x23]
    wfi
  2:)");
  chip.core.at(0, [&] { chip.host.send({1, 32}); });
  chip.core.run_until(kSecond);
  EXPECT_TRUE(chip.core.is_off());
  EXPECT_EQ(chip.host.receive(), std::nullopt);

  chip.start(chip::kRamAddress, 1);
  chip.core.run_for(kMicrosecond);
  EXPECT_EQ(chip.host.receive(), (Message{1, 32}));
}

}  // namespace
}  // namespace soc
