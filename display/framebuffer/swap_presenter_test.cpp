#include "display/framebuffer/swap_presenter.h"

#include <gtest/gtest.h>

#include "kernel/native/chip.h"
#include "kernel/native/processor.h"

namespace {
using GXV::SwapRequest;
constexpr soc::Time kMs = soc::kMillisecond;

struct SwapPresenter : testing::Test, GXV::SwapPresenter::Display {
  SwapPresenter() {
    native_start_threads();
    workloop.init("presenter", 16384, 16);
    presenter.init(workloop);
  }
  GXVStatus program_swap(SwapRequest& request, u32 frame_index, u8 (&)[4]) override {
    programmed.push_back({+request.swap.swap_id, frame_index});
    return status;
  }
  void mark_all_registers_dirty() override { ++full_programs; }
  bool is_discarding_frames() const override { return is_leaving; }
  u32 requested_frame_counter_mask() const override { return counters; }
  void fill_swap_info(SwapInfoBlobV2& info, bool is_current) override { info.blend_counter = is_current; }
  void after_swap_complete(SwapRequest& request, bool is_shown, const GXV::SwapInfos& infos) override {
    EXPECT_EQ(presenter.pending(), nullptr);
    over.push_back({+request.swap.swap_id, is_shown});
    if (on_over) std::exchange(on_over, nullptr)();
    this->infos = infos;
  }
  void on_ready_for_next_swap() override { ++begins; }

  u32 begin(u32 id) {  // begins a swap and returns the index of its frame
    const auto request = make<SwapRequest>();
    request->swap.swap_id = id;
    request->swap.enabled = 1;
    request->layers[0].surface = make<GXV::Surface>(HostSurface{.id = id});
    workloop.runAction([&] { presenter.begin(request); });
    return request->frame_index;
  }
  bool frame_done(u32 frame) {
    return workloop.runAction([&] { return static_cast<bool>(presenter.frame_done(frame)); });
  }

  using Pairs = std::vector<std::pair<u32, u32>>;
  NativeChip chip;
  UPWorkloop workloop;
  GXV::SwapHistory history;
  GXV::SwapPresenter presenter{*this, history};
  GXVStatus status = GXV_OK;
  bool is_leaving = false;
  u32 counters = 0, full_programs = 0, begins = 0;
  Pairs programmed, over;  // pairs of swap and frame; pairs of swap and whether it was shown
  GXV::SwapInfos infos;
  std::function<void()> on_over;
};

TEST_F(SwapPresenter, ShowsSwapsInOrder) {
  presenter.restart(5);
  for (u32 id = 1; id <= 20; ++id) {
    const u32 frame = begin(id);
    EXPECT_EQ(frame, (5 + id) % 16);
    EXPECT_FALSE(frame_done((frame + 15) % 16));  // the previous frame is reported again
    EXPECT_EQ(over.size(), id - 1);
    EXPECT_TRUE(frame_done(frame));
    EXPECT_EQ(over.back(), std::pair(id, 1u));
    EXPECT_EQ(presenter.displayed.layer(0).surface->id, id);
  }
}

TEST_F(SwapPresenter, ContinuesAfterALostFrame) {
  const u32 lost = begin(1);
  chip.run_for(249 * kMs);
  EXPECT_TRUE(over.empty());
  chip.run_for(2 * kMs);
  EXPECT_EQ(over, (Pairs{{1, 0}}));
  EXPECT_EQ(begins, 1u);
  EXPECT_EQ(full_programs, 1u);  // the next frame must contain the settings of the lost one
  const u32 next = begin(2);
  EXPECT_FALSE(frame_done(lost));  // this report is too late and must not complete another swap
  EXPECT_TRUE(presenter.is_pending_swap_programmed());
  EXPECT_TRUE(frame_done(next));
  chip.run_for(300 * kMs);
  EXPECT_EQ(over, (Pairs{{1, 0}, {2, 1}}));

  is_leaving = true;
  begin(3);
  chip.run_for(600 * kMs);
  EXPECT_EQ(over.size(), 2u);
  is_leaving = false;
  chip.run_for(250 * kMs);
  EXPECT_EQ(over.back(), std::pair(3u, 0u));
}

// The report of a frame waits for the gate. If another thread holds the gate for a long time, the frame is not lost.
TEST_F(SwapPresenter, AcceptsAFrameReportThatWaitedForTheGate) {
  const u32 frame = begin(1);
  workloop.runAction([&] { chip.run_for(400 * kMs); });
  EXPECT_TRUE(frame_done(frame));
  EXPECT_EQ(over, (Pairs{{1, 1}}));
}

TEST_F(SwapPresenter, GivesUpAFrameAfterThreeFailures) {
  status = GXV_ERROR;
  begin(1);
  for (u32 tries = 1; tries < 3; ++tries) {
    EXPECT_TRUE(presenter.pending() && over.empty());
    EXPECT_EQ(begins, tries);
    workloop.runAction([&] { presenter.program_pipe_gated(); });
  }
  EXPECT_EQ(over, (Pairs{{1, 0}}));
  EXPECT_EQ(full_programs, 3u);
  begin(2);
  const Ref<SwapRequest> back = workloop.runAction([&] { return presenter.remove_unprogrammed_swap(); });
  ASSERT_TRUE(back);
  EXPECT_EQ(back->swap.swap_id, 2u);
  EXPECT_EQ(presenter.pending(), nullptr);
  EXPECT_EQ(over.size(), 1u);  // the swap waits in the queue again
}

// The host receives a single record of a frame, regardless of how often the pipe had to be programmed. The report of
// the next frame does not contain this record again.
TEST_F(SwapPresenter, SendsTheHostOnlyOneReportForARetriedFrame) {
  counters = 1;
  presenter.restart(3);
  status = GXV_ERROR;
  begin(1);
  status = GXV_OK;
  workloop.runAction([&] { presenter.program_pipe_gated(); });
  EXPECT_TRUE(frame_done(programmed.back().second));
  EXPECT_EQ(infos.size(), 1u);
  EXPECT_TRUE(frame_done(begin(2)));
  ASSERT_EQ(infos.size(), 1u);
  EXPECT_EQ(infos[0].frame.swap_id, 2u);
}

// When the host is notified of the end of a swap, it may begin the next one immediately. Each swap must keep its own
// records.
TEST_F(SwapPresenter, NewSwapDoesNotChangeThePreviousSwapsReport) {
  counters = 1;
  workloop.runAction([&] {
    for (u32 id = 1; id <= 2; ++id) {
      const auto request = make<SwapRequest>();
      request->swap.swap_id = id;
      presenter.begin(request);
      // Discards the record of the first swap's frame, so that it is never reported.
      if (id == 1) presenter.restart(0);
      on_over = [&] {
        const auto other = make<SwapRequest>();
        other->swap.swap_id = 9;
        presenter.complete_queued_swap(other, true);
      };
      presenter.surface_complete(true);
    }
  });
  ASSERT_EQ(infos.size(), 1u);
  EXPECT_EQ(infos[0].frame.swap_id, 2u);
  EXPECT_TRUE(infos[0].is_valid && infos[0].blend_counter);
  EXPECT_EQ(over, (Pairs{{1, 1}, {9, 1}, {2, 1}, {9, 1}}));
}
}  // namespace
