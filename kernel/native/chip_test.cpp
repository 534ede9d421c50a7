// needs: kernel/threads soc/interrupt_controller.cpp soc/storage.cpp
#include "kernel/native/chip.h"

#include <gtest/gtest.h>

#include "kernel/devices/registers.h"
#include "kernel/exceptions/interrupts.h"
#include "kernel/native/processor.h"
#include "kernel/native/registers.h"
#include "kernel/threads/semaphore.h"
#include "kernel/time/timer.h"
#include "soc/alarm.h"
#include "soc/storage.h"

namespace {
constexpr u32 kLine = 0x1'0005;
constexpr u64 kStart = 0x1000, kAnswer = 0x1004;

// Copies a word of memory, 30 us after it was given the address, and interrupts until its answer is read.
struct Copier : soc::Storage {
  explicit Copier(soc::Surroundings& chip)
      : chip(chip), finished(chip, [this] {
          set(4, this->chip.load<u32>(address));
          this->chip.set_line(kLine, true);
        }) {}
  u64 read(u64 offset, int width) override {
    if (offset == 4) chip.set_line(kLine, false);
    return get(offset, width);
  }
  void write(u64, int, u64 value) override {
    address = value;
    finished.set(30 * soc::kMicrosecond);
  }
  soc::Surroundings& chip;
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
  NativeWindow window{kStart, 0x10, copier};
  _ksq_semaphore answered;
  u32 word = 77, answer = 0;
};

TEST_F(ChipTest, AThreadThatWaitsLetsTimePassUntilTheDeviceHasFinished) {
  const soc::Time began = chip.now();
  begin();
  EXPECT_EQ(answer, 0u);
  EXPECT_EQ(KSQ_semaphore_wait_timeout(&answered, 1000), KSQ_ST_OK);
  EXPECT_EQ(answer, 77u);
  EXPECT_EQ((chip.now() - began) / soc::kMicrosecond, 30u);
  EXPECT_EQ(KSQ_semaphore_wait_timeout(&answered, 1000), KSQ_ST_TIMED_OUT);
  EXPECT_GE(chip.now() - began, 1030 * soc::kMicrosecond);
}

TEST_F(ChipTest, InterruptsStrikeBusyCodeUnlessTheyAreMasked) {
  begin();
  for (int polls = 0; !answer; ++polls) {
    ASSERT_LT(polls, 1000);
    read_register32(kStart);
  }
  answer = 0;
  begin();
  {
    const InterruptsOff off;
    _ksq_delay_ticks(100);
    EXPECT_EQ(answer, 0u);
  }
  EXPECT_EQ(answer, 77u);
}

TEST_F(ChipTest, ADeviceThatIsGoneDoesNothing) {
  std::make_unique<Copier>(chip)->write(0, 8, 0);
  chip.run_for(soc::kMillisecond);
}
}  // namespace
