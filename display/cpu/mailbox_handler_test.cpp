#include "display/cpu/mailbox_handler.h"

#include <gtest/gtest.h>

#include <cstring>
#include <deque>

#include "kernel/host/kdebug.h"
#include "kernel/native/chip.h"
#include "kernel/native/processor.h"
#include "kernel/native/registers.h"
#include "kernel/native/syslog.h"
#include "soc/storage.h"

static std::vector<u32> traced;
const KdebugEvent* _ksq_kdebug_record(u32 code, u32, u64, u64, u64, u64, u64) {
  traced.push_back(code);
  return nullptr;
}

namespace {
constexpr u32 kLine = 0x1'0009;

// Simulates the processor that controls the panel's colours, at the other end of the mailboxes.
struct Processor : soc::RegisterStorage {
  explicit Processor(soc::ChipInterface& chip) : chip(chip) {}

  static constexpr u64 kSlots = 0xC'C00C, kTexts = 0xC'C20C;
  static constexpr u64 kInterruptEnable = 0xD'4028, kInterrupts = 0xD'402C, kInbox = 0xD'4030,
                       kInboxWrite = 0xD'4034, kOutbox = 0xD'403C, kOutboxRead = 0xD'4044;
  static constexpr u32 kHasSpace = 1, kIsFull = 1 << 16, kIsEmpty = 1 << 17, kNotEmpty = 1 << 3;

  u64 read(u64 offset, int width) override {
    switch (offset) {
      case kInterrupts: return (is_inbox_full ? 0 : kHasSpace) | (outbox.empty() ? 0 : kNotEmpty);
      case kInbox: return is_inbox_full ? kIsFull : kHasSpace | kIsEmpty;
      case kOutbox: return outbox.empty() ? kIsEmpty : 0;
      case kOutboxRead: {
        const u32 message = outbox.front();
        outbox.pop_front();
        update_line();
        return message;
      }
      default: return RegisterStorage::read(offset, width);
    }
  }
  void write(u64 offset, int width, u64 value) override {
    offset %= VelkoRegisterStream::kImmediateWriteOffset;
    if (offset == kInboxWrite) returned.push_back(static_cast<u32>(value));
    RegisterStorage::write(offset, width, value);
    update_line();
  }
  void update_line() { chip.set_interrupt_line(kLine, get(kInterruptEnable) & read(kInterrupts, 4)); }

  void say(u32 slot, u32 command, std::string_view text = {}, u32 place = 0, u32 words = 0) {
    for (u32 i = 0; i < text.size(); ++i) set(kTexts + 4 * place + i, static_cast<u8>(text[i]), 1);
    if (!words) words = static_cast<u32>(text.size() / 4 + 1);
    set(kSlots + 4 * slot, command | place << 8 | words << 15);
    outbox.push_back(slot);
    update_line();
  }
  bool is_done(u32 slot) const { return get(kSlots + 4 * slot) >> 3 & 1; }

  soc::ChipInterface& chip;
  std::deque<u32> outbox;
  std::vector<u32> returned;
  bool is_inbox_full = false;
};

struct Mailboxes : testing::Test {
  Mailboxes() {
    native_start_threads();
    _ksq_kdebug_is_recording = true;
    native_syslog.clear();
    traced.clear();
    stream.init({window.base, window.size, 1});
    handler->init(hal, kLine);
    enable(true);
  }
  void enable(bool on) {
    handler->gate.runAction([&] { handler->set_enable_gated(on); });
  }
  std::string log() {
    chip.run_for(soc::kMillisecond);
    const std::string line = native_syslog.empty() ? "" : native_syslog.back();
    native_syslog.clear();
    return line;
  }

  NativeChip chip;
  Processor processor{chip};
  const NativeRegisterWindow window{0x1000'0000, 0x40'0000, processor};
  VelkoRegisterStream stream;
  GXV::PCCM3Hal_v1 hal{stream};
  const Ref<PCCMailboxHandler> handler = make<PCCMailboxHandler>();
};

TEST_F(Mailboxes, PrintLogMessagesAndReturnTheirSlots) {
  constexpr u32 kEvent = 0, kLogLine = 3;
  processor.say(5, kLogLine, "nobody asked");
  EXPECT_EQ(log(), "");
  handler->prints = true;
  stream.write_base = VelkoRegisterStream::kImmediateWriteOffset;  // does not apply to the mailboxes
  processor.say(127, kLogLine, "all is well\n");
  EXPECT_EQ(log(), "pcc firmware: all is well\n");
  processor.say(0, kLogLine, "", 120, 10);
  EXPECT_EQ(log(), "outbox_read_callback: message out of bounds (offset:0x1e0 length:40)\n");
  processor.say(1, kEvent);
  EXPECT_EQ(log(), "outbox_read_callback: unexpected command: 0\n");
  EXPECT_EQ(processor.returned, (std::vector<u32>{5, 127, 0, 1}));
  for (const u32 slot : processor.returned) EXPECT_TRUE(processor.is_done(slot)) << slot;
  EXPECT_EQ(traced, std::vector<u32>());  // only messages of the processor that starts the frames are traced
}

TEST_F(Mailboxes, DisablingAMailboxPrintsItsPendingLogMessages) {
  handler->prints = true;
  processor.set(Processor::kInterruptEnable, 0);
  processor.say(2, 3, "the panel is dark");
  enable(false);
  EXPECT_EQ(log(), "pcc firmware: the panel is dark\n");
  EXPECT_FALSE(processor.is_done(2));  // the slot was not returned
  processor.say(3, 3, "again");
  EXPECT_EQ(log(), "");
}

TEST_F(Mailboxes, SlotsOfAStoppedProcessorAreNotReturnedAfterItsRestart) {
  processor.is_inbox_full = true;
  processor.say(5, 3);
  log();
  enable(false);
  processor.is_inbox_full = false;
  enable(true);
  processor.say(6, 3);
  log();
  EXPECT_EQ(processor.returned, std::vector<u32>{6});
}
}  // namespace
