#include "display/av/base/async_event_source.h"

#include <gtest/gtest.h>

#include "kernel/native/chip.h"
#include "kernel/native/forever.h"
#include "kernel/native/processor.h"

namespace {
constexpr u64 kMilli = 1000;

struct AsyncEventSource : testing::Test {
  AsyncEventSource() {
    native_skip_static_destructors();
    native_start_threads();
    owner->init(nullptr);
    owner->setWorkloop(ZLKWorkloop::create("owner"));
    source = PYXAVAsyncEventSource::create([this] { act(); }, *owner, "test");
  }
  void act() {
    ++begun;
    if (work) ignore(owner->getWorkloop()->sleep(this, work));  // releases the gate while it sleeps
    ++ended;
  }

  NativeChip chip;
  const Ref<ZLKService> owner = make<ZLKService>();
  Ref<PYXAVAsyncEventSource> source;
  u64 work = 0;
  u32 begun = 0, ended = 0;
};

TEST_F(AsyncEventSource, RunsOnceForSeveralRequests) {
  source->signalAfter(10 * kMilli);
  source->signalAfter(20 * kMilli);
  chip.run_for(15 * soc::kMillisecond);
  EXPECT_EQ(ended, 0u);
  chip.run_for(15 * soc::kMillisecond);
  EXPECT_EQ(ended, 1u);
  source->signal();
  chip.run_for(soc::kMillisecond);
  EXPECT_EQ(ended, 2u);
}

TEST_F(AsyncEventSource, DoesNothingAfterCancel) {
  source->signalAfter(kMilli);
  source->cancel();
  chip.run_for(5 * soc::kMillisecond);
  EXPECT_EQ(begun, 0u);

  work = 30 * kMilli;
  source->signal();
  chip.run_for(5 * soc::kMillisecond);
  EXPECT_EQ(begun - ended, 1u);
  source->cancel();
  EXPECT_EQ(ended, 1u);

  source->disable();
  source->signal();
  chip.run_for(5 * soc::kMillisecond);
  EXPECT_EQ(begun, 1u);
}
}  // namespace
