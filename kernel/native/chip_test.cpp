#include "kernel/native/chip.h"

#include <gtest/gtest.h>

#include "kernel/core/interrupts.h"
#include "kernel/devices/interrupt_lines.h"
#include "kernel/devices/registers.h"
#include "kernel/native/processor.h"
#include "kernel/native/registers.h"
#include "kernel/threads/workloop.h"
#include "kernel/time/timer.h"
#include "soc/alarm.h"
#include "soc/storage.h"

namespace {
constexpr u32 kLine = 0x1'0005;
constexpr u64 kStart = 0x1000, kAnswer = 0x1004;

// Reads a word of memory 30 µs after its address was written, then raises an interrupt until the result is read.
struct Copier : soc::RegisterStorage {
  explicit Copier(soc::ChipInterface& chip)
      : chip(chip), finished(chip, [this] {
          set(4, this->chip.load<u32>(address));
          this->chip.set_interrupt_line(kLine, true);
        }) {}
  u64 read(u64 offset, int width) override {
    if (offset == 4) chip.set_interrupt_line(kLine, false);
    return get(offset, width);
  }
  void write(u64, int, u64 value) override {
    address = value;
    finished.set(30 * soc::kMicrosecond);
  }
  soc::ChipInterface& chip;
  soc::Alarm finished;
  u64 address = 0;
};

struct ChipTest : testing::Test {
  ChipTest() {
    native_start_threads();
    KSQ_interrupt_attach(
        kLine,
        [](void* test) {
          static_cast<ChipTest*>(test)->answer = read_register32(kAnswer);
          ignore(KSQ_semaphore_signal(&static_cast<ChipTest*>(test)->answered));
        },
        this);
    ignore(KSQ_interrupt_enable(kLine));
  }
  void begin() { write_register64(kStart, reinterpret_cast<u64>(&word)); }

  NativeChip chip;
  Copier copier{chip};
  NativeRegisterWindow window{kStart, 0x10, copier};
  _ksq_semaphore answered;
  u32 word = 77, answer = 0;
};

TEST_F(ChipTest, TimePassesWhileAThreadWaits) {
  const soc::Time began = chip.now();
  begin();
  EXPECT_EQ(answer, 0u);
  EXPECT_EQ(KSQ_semaphore_wait_timeout(&answered, 1000), KSQ_ST_OK);
  EXPECT_EQ(answer, 77u);
  EXPECT_EQ((chip.now() - began) / soc::kMicrosecond, 30u);
  EXPECT_EQ(KSQ_semaphore_wait_timeout(&answered, 1000), KSQ_ST_TIMED_OUT);
  EXPECT_GE(chip.now() - began, 1030 * soc::kMicrosecond);
}

TEST_F(ChipTest, DeliversInterruptsOnlyWhileTheyAreUnmasked) {
  begin();
  for (int polls = 0; !answer; ++polls) {
    ASSERT_LT(polls, 1000);
    read_register32(kStart);
  }
  answer = 0;
  begin();
  {
    const InterruptGuard off;
    _ksq_delay_ticks(100);
    EXPECT_EQ(answer, 0u);
  }
  EXPECT_EQ(answer, 77u);
}

TEST_F(ChipTest, WorkloopHandlesTimerAndDeviceInterruptEvents) {
  struct Service {
    KSQ_workloop loop;
    KSQ_timer_event_source timer;
    KSQ_interrupt_event_source data;
    ChipTest& test;
    std::vector<u32> answers{};
  } service{.test = *this};
  const auto start = [](void* self) { return static_cast<Service*>(self)->test.begin(), 0u; };
  const auto collect = [](void* self) {
    Service& service = *static_cast<Service*>(self);
    service.answers.push_back(service.test.answer);
    ++service.test.word;
    return 0u;
  };
  ASSERT_EQ(KSQ_workloop_create(&service.loop, "service", nullptr, 256, 20), KSQ_ST_OK);
  _ksq_timer_event_source_init(&service.timer, start, &service);
  ASSERT_EQ(_ksq_interrupt_event_source_init(&service.data, collect, &service), KSQ_ST_OK);
  for (KSQ_event_source* source :
       {static_cast<KSQ_event_source*>(&service.timer), static_cast<KSQ_event_source*>(&service.data)})
    ASSERT_EQ(_ksq_workloop_add_event_source(&service.loop, source), KSQ_ST_OK);
  KSQ_interrupt_attach(
      kLine,
      [](void* argument) {
        Service& service = *static_cast<Service*>(argument);
        service.test.answer = read_register32(kAnswer);
        service.data.trigger(service.data.argument);
      },
      &service);
  ASSERT_EQ(_ksq_timer_event_source_arm(&service.timer, 100, true), KSQ_ST_OK);
  chip.run_for(320 * soc::kMicrosecond);
  EXPECT_EQ(service.answers, (std::vector<u32>{77, 78})) << "the third one comes 30 us behind its timer";
  chip.run_for(20 * soc::kMicrosecond);
  EXPECT_EQ(service.answers.size(), 3u);
  _ksq_timer_event_source_cancel(&service.timer);
  _ksq_workloop_destroy(&service.loop);
}

TEST_F(ChipTest, DestroyedDeviceHasNoFurtherEvents) {
  std::make_unique<Copier>(chip)->write(0, 8, 0);
  chip.run_for(soc::kMillisecond);
}
}  // namespace
