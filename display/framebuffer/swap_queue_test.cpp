// needs: kernel/scheduler kernel/threads
#include "display/framebuffer/swap_queue.h"

#include <gtest/gtest.h>

#include "display/native/host.h"
#include "display/protocol/driver_calls.h"
#include "kernel/native/clock.h"

namespace {
using GXV::SwapRequest;
using Ids = std::vector<u32>;
constexpr u64 kMillisecond = 24'000;  // ticks

struct SwapQueue : testing::Test {
  SwapQueue() {
    native_ticks = 1000 * kMillisecond;
    host.answer(driver_calls::swap_dropped, [this](u32 id) {
      dropped.push_back(id);
      if (on_drop) on_drop(id);
    });
    host.answer(driver_calls::swap_done,
                [this](const SwapCompletion& done) { shown.push_back(done.swap_id); });
    host.answer(driver_calls::swaps_done, [this](const SwapCompletionBatch& done) {
      batches.push_back(done.count);
      shown.insert(shown.end(), done.swap_ids.begin(), done.swap_ids.begin() + done.count);
      return std::array<u32, SwapCompletionBatch::kMaxSwaps>{};
    });
  }
  ~SwapQueue() override {
    for (GXV::SwapList* const list : {static_cast<GXV::SwapList*>(&queue), &queue.started()})
      while (SwapRequest* const request = list->first()) list->remove(*request);
  }
  // Adds a frame with one layer, which `change` can modify.
  template <typename Change = void (*)(GXVSwap&)>
  u32 add(Change change = [](GXVSwap&) {}) {
    const Ref<SwapRequest> request = queue.start_swap(0);
    request->submission = SwapRequest::kSubmitted;
    request->swap.enabled = request->swap.completed = 1;
    request->layers[0].surface = make<GXV::Surface>(HostSurface{});
    change(request->swap);
    queue.queue_swap(*request);
    return request->swap.swap_id;
  }
  Ids add_several(u32 count) {
    Ids ids;
    while (count--) ids.push_back(add());
    return ids;
  }
  Ids waiting() const {
    Ids ids;
    for (const SwapRequest& request : queue) ids.push_back(request.swap.swap_id);
    return ids;
  }
  void show_next() {
    const Ref<SwapRequest> next = queue.remove(*queue.first());
    reports.report_completed(*next, true, 0, 0, {});
  }

  NativeHost host;
  bool is_asleep = false;
  std::function<void(u32)> on_drop;
  Ids dropped, shown, batches;
  GXV::SwapHistory history;
  GXV::SwapReports reports{[this] { return is_asleep; }};
  GXV::SwapQueue queue{history, reports};
};

TEST_F(SwapQueue, MovesUrgentSwapsToTheFront) {
  const u32 first = add(), second = add(), urgent = add([](GXVSwap&swap) { swap.goes_first = 1; }),
            kick = add([](GXVSwap&swap) { swap.intent = kSettingsFrame; });
  EXPECT_EQ(waiting(), (Ids{kick, urgent, first, second}));
}

TEST_F(SwapQueue, CancelsWaitingAndStartedSwaps) {
  const Ids ids = add_several(2);
  const u32 early = add([](GXVSwap&swap) { swap.presentation_time = 100; }),
            late = add([](GXVSwap&swap) { swap.presentation_time = 200; });
  EXPECT_EQ(queue.cancel_swap(ids[0]), GXV_OK);
  EXPECT_EQ(queue.cancel_swap(ids[0]), GXV_INVALID);
  queue.cancel_swaps_from(200);
  EXPECT_EQ(dropped, (Ids{ids[0], late}));
  EXPECT_EQ(waiting(), (Ids{ids[1], early}));

  const Ref<SwapRequest> submitted = queue.start_swap(0), started = queue.start_swap(0);
  submitted->submission = SwapRequest::kSubmitted;
  for (const auto& request : {submitted, started})
    EXPECT_EQ(queue.cancel_temp_swap(request->swap.swap_id), GXV_OK);
  EXPECT_TRUE(submitted->is_cancelled && started->is_cancelled);
  EXPECT_EQ(queue.started().first(), submitted.get());  // still being submitted; swap_submit() will remove it
  EXPECT_EQ(dropped.size(), 2u);
}

// The host may drop other swaps while it is notified of one. The queue must be consistent at that time.
TEST_F(SwapQueue, MayBeChangedDuringNotifications) {
  const Ids ids = add_several(4);
  on_drop = [&](u32 id) {
    if (id == ids[0]) {
      EXPECT_EQ(queue.cancel_swap(ids[3]), GXV_OK);
    }
  };
  for (const u32 i : {0, 1, 2}) queue.find(ids[i])->is_cancelled = true;
  queue.purge_cancelled_swaps();
  EXPECT_TRUE(queue.is_empty());
  EXPECT_EQ(dropped, (Ids{ids[0], ids[3], ids[1], ids[2]}));
}

TEST_F(SwapQueue, DropsFramesThatALaterOneReplaces) {
  const auto immediate = [](GXVSwap& swap) { swap.is_immediate = 1; };
  const u32 first = add(immediate), kept = add(), last = add(immediate);
  queue.find(last)->swap.completed = 0;
  queue.drop_superseded_swaps();
  EXPECT_TRUE(dropped.empty());  // the last frame is not ready yet
  queue.find(last)->swap.completed = 1;
  queue.drop_superseded_swaps();
  EXPECT_EQ(dropped, Ids{first});
  EXPECT_EQ(waiting(), (Ids{kept, last}));
}

TEST_F(SwapQueue, DropsLateFramesIfANewerFrameIsDue) {
  const auto at = [&](s64 milliseconds, bool is_droppable) {
    return add([=](GXVSwap& swap) {
      swap.presentation_time = native_ticks + static_cast<u64>(milliseconds * s64{kMillisecond});
      swap.is_droppable = is_droppable;
    });
  };
  const u32 late = at(-20, true), needed = at(-15, false), later = at(-9, true), due = at(-7, true),
            last = at(10, true);
  queue.drop_late_swaps();
  EXPECT_EQ(dropped, (Ids{late, later}));
  EXPECT_EQ(waiting(), (Ids{needed, due, last}));
  native_ticks += 1000 * kMillisecond;
  queue.drop_late_swaps();
  EXPECT_EQ(waiting(), (Ids{needed, last}));  // the last frame is never dropped
}

TEST_F(SwapQueue, FindsSwapsMadeUnnecessaryByTheNextFrame) {
  EXPECT_FALSE(queue.is_next_due(true));
  const u32 id = add([](GXVSwap& swap) { swap.presentation_time = native_ticks + 51 * kMillisecond; });
  EXPECT_FALSE(queue.is_next_due(true));
  EXPECT_TRUE(queue.is_next_due(false));
  native_ticks += kMillisecond;
  EXPECT_TRUE(queue.is_next_due(true));
  const u32 kick = add([](GXVSwap& swap) { swap.intent = kSettingsFrame; });
  u32 frame = 0;
  SwapRequest& next = *queue.find(id);
  next.swap.presentation_time = 0;
  EXPECT_EQ(queue.find_obsolete_swap(frame), queue.find(kick));
  EXPECT_EQ(frame, id);
  next.swap.completed = 0;
  EXPECT_EQ(queue.find_obsolete_swap(frame), nullptr);
}

TEST_F(SwapQueue, ReportsSwapsWhenTheHostIsAwakeAgain) {
  constexpr u32 kMany = 600;
  const Ids ids = add_several(kMany + 2);
  is_asleep = true;
  for (u32 i = 0; i < kMany; ++i) show_next();
  EXPECT_EQ(queue.cancel_swap(ids[kMany]), GXV_OK);
  EXPECT_TRUE(shown.empty() && dropped.empty());
  is_asleep = false;  // the next report detects that the host is awake
  show_next();
  EXPECT_EQ(batches, (Ids{256, 256, 88}));
  EXPECT_EQ(dropped, Ids{ids[kMany]});
  Ids expected = ids;
  std::erase(expected, ids[kMany]);
  EXPECT_EQ(shown, expected);
  reports.send_stored_reports();
  EXPECT_EQ(shown.size(), expected.size());
}
}  // namespace
