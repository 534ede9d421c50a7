// needs: neural/framework/objects kernel/scheduler kernel/threads
#include "neural/framework/platform/isr_manager.h"

#include <gtest/gtest.h>

#include "chip/neural.h"
#include "kernel/native/chip.h"
#include "kernel/native/registers.h"
#include "neural/framework/objects/test_text.h"
#include "neural/framework/platform/devices.h"
#include "neural/framework/platform/platform_isr_manager.h"
#include "soc/neural/platform.h"

constinit const RegisterWindow neural_doorbell_registers{0x8000, 0x4004};
constinit const u32 neural_doorbell_line = chip::kNeuralDoorbellInterrupt;

namespace {
// Adds its name to the shared story at each call, so the story shows which handlers ran and in
// what order. `takes` is the answer to whether the interrupt was accepted.
struct Listener {
  std::string& story;
  char name;
  bool takes = true;
  static int hear(void* listener) {
    auto& self = *static_cast<Listener*>(listener);
    self.story += self.name;
    return self.takes;
  }
};

// The order of the members matters, because they are constructed in it: the platform needs the
// chip, the window needs the platform, and the interrupt manager needs the doorbells.
struct Interrupts : testing::Test {
  NativeChip chip;
  soc::NeuralPlatform platform{chip.interrupts};
  NativeRegisterWindow window{0, 0x10000, platform};
  CPlatformIPIManager doorbells{"IPIManager", nullptr};
  CPlatformISRManager interrupts{"ISRManager", nullptr, doorbells};
  std::string story;

  u32 ring(std::initializer_list<u32> bells) {  // returns the doorbells that are still pending afterwards
    for (const u32 bell : bells) platform.ring(bell);
    // Simulated time must pass before the handlers can run and the pending doorbells are read.
    chip.run_for(soc::kMicrosecond);
    return doorbells.pending_doorbells();
  }
  std::string stats() {
    return capture_text([&](PrintFunction out) { interrupts.Stats(out, "x", false); });
  }
};

TEST_F(Interrupts, CallUpToFiveHandlersNewestFirst) {
  Listener a{story, 'a'}, b{story, 'b', false};
  const u32 first = interrupts.Register(40, Listener::hear, &a);
  EXPECT_EQ(first, 0x1'0805u);
  for (u32 i = 4; i > 0; --i) EXPECT_EQ(interrupts.Register(40, Listener::hear, &b), 0x1'0800 + i);
  // All five records are in use, so there is no identifier to return.
  EXPECT_EQ(interrupts.Register(40, Listener::hear, &b), 0u);
  interrupts.ServiceRoutine(40);
  EXPECT_EQ(story, "bbbba");
  interrupts.Unregister(0x1'0803);
  interrupts.Unregister(0x1'0803);
  interrupts.Unregister(0x9'0803);
  EXPECT_EQ(interrupts.Register(40, Listener::hear, &a), 0x1'0803u);
  interrupts.ServiceRoutine(40);
  // The second round adds "abbba": the new handler in record 3 comes first, then records 1, 2 and
  // 4, and finally the oldest handler.
  EXPECT_EQ(story, "bbbbaabbba");
  // The counts are per interrupt and not per handler: two interrupts were served, although ten
  // handler calls were made.
  EXPECT_NE(stats().find("  Line 1 IRQs = 2\n    [01][08] count = 2 - registered callbacks = 5\n"
                         "  Line 2 IRQs = 0\n"),
            std::string::npos)
      << stats();
}

// The handlers are due in the order `last`, `b`, `a`. While `last` runs, `b` is already chosen as
// the next one, and removing it must make `a` the next.
TEST_F(Interrupts, SkipHandlersThatWereJustUnregistered) {
  struct Last {
    CPlatformISRManager& interrupts;
    std::string& story;
    u32 next;
    static int hear(void* last) {
      auto& self = *static_cast<Last*>(last);
      self.story += 'z';
      self.interrupts.Unregister(self.next);
      return 1;
    }
  } last{interrupts, story, 0};
  Listener a{story, 'a'}, b{story, 'b'};
  EXPECT_NE(interrupts.Register(40, Listener::hear, &a), 0u);
  last.next = interrupts.Register(40, Listener::hear, &b);
  EXPECT_NE(interrupts.Register(40, Last::hear, &last), 0u);
  interrupts.ServiceRoutine(40);
  EXPECT_EQ(story, "za");
}

TEST_F(Interrupts, DoorbellsWithoutAHandlerAreClearedAutomatically) {
  struct Bell {
    CPlatformIPIManager& doorbells;
    std::string& story;
  } bell{doorbells, story};
  // The explicit type selects the overload of Register() that passes the interrupt number.
  // Subtracting the first doorbell's number gives the doorbell to clear, for example 3 for
  // interrupt 114.
  const CISRManager::HandlerWithInterruptNumber answer = [](void* argument, int number) {
    const Bell& bell = *static_cast<Bell*>(argument);
    bell.story += std::to_string(number) + " ";
    bell.doorbells.Clear(static_cast<u32>(number) - CPlatformISRManager::kFirstDoorbell);
    return 1;
  };
  for (const u32 number : {111, 114, 115}) {
    EXPECT_NE(interrupts.Register(number, answer, &bell), 0u);
    interrupts.Unmask(number);
  }
  EXPECT_EQ(ring({0, 3}), 0u);
  EXPECT_EQ(story, "111 114 ");
  // Nothing stays pending, and the unchanged story shows that no handler was called.
  EXPECT_EQ(ring({1, 16, 17, 31}), 0u);  // doorbells without a handler
  EXPECT_EQ(story, "111 114 ");

  interrupts.Mask(111);  // the other doorbells remain enabled
  ring({3});
  EXPECT_EQ(story, "111 114 114 ");
  interrupts.Mask(114);
  interrupts.Mask(115);
  // Doorbell 4 belongs to interrupt 115, which is masked. It therefore stays pending as bit 4,
  // which is 0x10, and is delivered once 115 is unmasked.
  EXPECT_EQ(ring({4}), 0x10u);
  interrupts.Unmask(115);
  chip.run_for(soc::kMicrosecond);
  EXPECT_EQ(story, "111 114 114 115 ");
}
}  // namespace
