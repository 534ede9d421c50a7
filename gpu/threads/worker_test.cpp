#include "gpu/threads/worker.h"

#include <gtest/gtest.h>

#include <vector>

#include "kernel/native/processor.h"

namespace {
constexpr u32 kA = 1, kB = 2, kC = 4, kAlways = 8, kHold = 16, kRelease = 32, kKept = 64;
Worker worker(kHold, kRelease, kAlways, kKept);
bool discards_events, holds_itself;
std::vector<u32> served;

void serve(u32 event, u32&) {
  served.push_back(event);
  if (event == kA && holds_itself) worker.request_pause();
}
constexpr EventHandler kHandlers[] = {
    {kRelease, [](u32, u32& remaining) { worker.release(remaining); }},
    {kHold, [](u32, u32& remaining) { worker.hold(remaining, discards_events); }},
    {kAlways, serve, kAlways},
    {kA, serve, kA},
    {kB, serve, kB},
    {kC, serve, kC},
    {kKept, serve, kKept},
};

class HeldWorker : public testing::Test {
 protected:
  static void SetUpTestSuite() {
    native_start_threads();
    native_start_thread(20, [] {
      for (;;) worker.serve(worker.wait(), kHandlers);
    });
  }
  void SetUp() override {
    served.clear();
    discards_events = holds_itself = false;
  }
  static void hold() {
    worker.request_pause();
    worker.wait_for_answer();
  }
  static void release() {
    worker.request_resume();
    worker.wait_for_answer();
  }
};

TEST_F(HeldWorker, DefersEventsUntilItIsReleased) {
  hold();
  kpqPostEvent(worker, kC);
  kpqPostEvent(worker, kA);
  EXPECT_EQ(served, std::vector<u32>());
  kpqPostEvent(worker, kAlways);
  EXPECT_EQ(served, std::vector{kAlways});
  release();
  EXPECT_EQ(served, (std::vector{kAlways, kA, kC}));
}

TEST_F(HeldWorker, DefersEventsThatWereAlreadyPending) {
  holds_itself = true;
  kpqPostEvent(worker, kA | kB | kC);
  worker.wait_for_answer();
  EXPECT_EQ(served, std::vector{kA});
  release();
  EXPECT_EQ(served, (std::vector{kA, kB, kC}));
}

TEST_F(HeldWorker, CanDiscardEventsInsteadOfDeferringThem) {
  discards_events = true;
  kpqPostEvent(worker, kHold | kA);
  worker.wait_for_answer();
  kpqPostEvent(worker, kB);
  kpqPostEvent(worker, kKept);
  worker.request_resume();
  worker.wait_for_answer();
  EXPECT_EQ(served, std::vector{kKept});
  kpqPostEvent(worker, kC);
  EXPECT_EQ(served, (std::vector{kKept, kC}));
}

// Held threads still handle urgent events, since other threads may be waiting until these events are handled.
TEST_F(HeldWorker, HandlesUrgentEventsWhileHeld) {
  kpqPostEvent(worker, kHold | kAlways | kA);
  worker.wait_for_answer();
  EXPECT_EQ(served, std::vector{kAlways});
  release();
}
}  // namespace
