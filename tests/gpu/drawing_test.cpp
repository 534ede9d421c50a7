// needs: images/gpufw
// Vertex work and the pixel work that renders it.
#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>

#include "host/gpu/machine.h"

namespace {
constexpr u64 kVertices = 1, kPixels = 2, kUrgent = 3;  // identifiers

struct GpuDrawing : testing::Test {
  host::GpuMachine machine;
  host::GpuQueue &vertices = machine.driver.add_queue(kVertex, 1),
                 &pixels = machine.driver.add_queue(kPixel, 1);
  host::GpuBuffer& buffer = machine.driver.add_buffer(2);

  GpuDrawing() { machine.configuration->finds_leaks = 1; }

  bool wait_for(const host::GpuStamp& stamp) {
    return machine.session.run_until([&] { return stamp.is_reached(); });
  }
  u32 pages_in_use() const { return machine.gpu.buffers.pages_in_use(buffer.id); }

  struct Frame {
    host::GpuGeometry geometry;
    host::GpuStamp vertices, pixels;
  };
  Frame draw(u32 pages, host::GpuWork details = {}) {
    const host::GpuGeometry geometry = machine.driver.add_geometry(buffer);
    details.duration = 50 * soc::kMicrosecond;
    details.geometry = &geometry;
    details.identifier = kVertices;
    details.pages = pages;
    details.rendered_by = &pixels;
    const host::GpuStamp first = vertices.submit(details);
    details.duration = 80 * soc::kMicrosecond;
    details.identifier = kPixels;
    details.after = {first};
    return {geometry, first, pixels.submit(details)};
  }

  // How long the GPU worked on it, and in how many pieces.
  struct Effort {
    u64 runs;
    soc::Time time;
    bool operator==(const Effort&) const = default;
  };
  Effort effort(u64 identifier) const {
    Effort sum{};
    for (const soc::Gpu::Run& run : machine.gpu.runs)
      if (run.identifier == identifier) sum = {sum.runs + 1, sum.time + run.end - run.begin};
    return sum;
  }
};

TEST_F(GpuDrawing, RendersWhatVertexWorkHasLeft) {
  machine.session.boot();
  for (u32 i = 0; i < 3; ++i) {
    const Frame frame = draw(30);
    ASSERT_TRUE(wait_for(frame.vertices));
    EXPECT_EQ(pages_in_use(), 30u);
    ASSERT_TRUE(wait_for(frame.pixels));
    EXPECT_EQ(pages_in_use(), 0u);
  }
  EXPECT_EQ(machine.gpu.runs.size(), 6u);
  EXPECT_EQ(buffer.record->pages, 64u);
  EXPECT_EQ(buffer.use->most_used, 4 * 30u);
}

TEST_F(GpuDrawing, TakesMemoryThatTheHostAddsMeanwhile) {
  machine.session.boot();
  const Frame frame = draw(100);
  ASSERT_TRUE(machine.session.run_until([&] { return pages_in_use() > 0; }));
  buffer.add_block();
  buffer.add_block();
  ASSERT_TRUE(wait_for(frame.pixels));
  EXPECT_EQ(effort(kVertices), (Effort{2, 50 * soc::kMicrosecond}));
  EXPECT_EQ(effort(kPixels), (Effort{1, 80 * soc::kMicrosecond}));
  EXPECT_EQ(buffer.use->grown, 1u);
  EXPECT_EQ(pages_in_use(), 0u);

  std::vector<u32> pages(buffer.page_list().begin(), buffer.page_list().end());
  std::ranges::sort(pages);
  EXPECT_EQ(pages.size(), 4 * host::GpuBuffer::kPagesOfBlock);
  EXPECT_EQ(std::ranges::adjacent_find(pages), pages.end()) << "a page is listed twice";
}

// Vertex work waits while a part is rendered, as often as it takes.
TEST_F(GpuDrawing, RendersInPartsWhatTheBufferCannotHold) {
  machine.session.boot();
  const Frame frame = draw(150);
  ASSERT_TRUE(wait_for(frame.pixels));
  EXPECT_EQ(effort(kVertices), (Effort{3, 50 * soc::kMicrosecond}));
  EXPECT_EQ(effort(kPixels).runs, 3u);
  EXPECT_EQ(pages_in_use(), 0u);
  EXPECT_EQ(buffer.use->resumed, 2u);
  ASSERT_TRUE(wait_for(draw(10).pixels));
  EXPECT_EQ(buffer.use->resumed, 2u);
  machine.driver.collect();
  ASSERT_EQ(machine.driver.statistics.size(), 1u);
  EXPECT_EQ(machine.driver.statistics[0].kind, kStatisticPartialRenders);
  EXPECT_EQ(machine.driver.statistics[0].words[0], 2u);
}

TEST_F(GpuDrawing, WaitsForMemoryThatOtherFramesReturn) {
  machine.session.boot();
  const Frame first = draw(50), second = draw(50, {.after = {first.vertices}});
  ASSERT_TRUE(wait_for(second.pixels));
  EXPECT_EQ(effort(kVertices), (Effort{3, 100 * soc::kMicrosecond}));
  EXPECT_EQ(effort(kPixels), (Effort{2, 160 * soc::kMicrosecond}));
  EXPECT_EQ(buffer.use->resumed, 0u);
}

// Each holds what the other needs, and the second picture waits for the first.
TEST_F(GpuDrawing, GoesOnWhenFramesFillTheBufferTogether) {
  machine.session.boot();
  const Frame first = draw(50), second = draw(50);
  ASSERT_TRUE(wait_for(second.pixels));
  EXPECT_TRUE(first.pixels.is_reached());
  EXPECT_EQ(pages_in_use(), 0u);
}

TEST_F(GpuDrawing, AsksTheHostBeforeItRendersAPart) {
  machine.session.boot();
  for (const bool is_granted : {true, false}) {
    SCOPED_TRACE(is_granted);
    machine.gpu.runs.clear();
    machine.driver.messages.clear();
    const Frame frame =
        draw(buffer.record->pages ? buffer.record->pages + 20 : 84, {.asks_before_partial_render = true});
    ASSERT_TRUE(machine.session.run_until([&] { return !machine.driver.messages.empty(); }));
    const auto request = std::bit_cast<GpuPartialRenderRequest>(machine.driver.messages[0]);
    EXPECT_EQ(+request.kind, +GpuPartialRenderRequest::kKind);
    EXPECT_EQ(request.buffer, static_cast<s32>(buffer.id));
    machine.session.run_for(soc::kMillisecond);
    EXPECT_FALSE(frame.vertices.is_reached());
    if (is_granted) buffer.add_block();
    machine.driver.control(
        GpuPartialRenderAnswer{.kind = static_cast<u32>(GpuDeviceControl::kAnswerPartialRender),
                               .is_granted = is_granted,
                               .instance = request.instance,
                               .token = request.token});
    ASSERT_TRUE(wait_for(frame.pixels));
    EXPECT_EQ(effort(kPixels).runs, is_granted ? 1u : 2u);
  }
}

// When a picture was rendered in parts, the host can have its queue wait for it. It is asked once.
TEST_F(GpuDrawing, WaitsForTheHostsAttention) {
  machine.session.boot();
  const Frame frame = draw(100, {.wants_attention = true});
  ASSERT_TRUE(wait_for(frame.pixels));
  const Frame next = draw(10);
  ASSERT_TRUE(wait_for(next.pixels));
  machine.session.run_for(soc::kMillisecond);
  ASSERT_EQ(machine.driver.messages.size(), 1u);
  const auto attention = std::bit_cast<GpuAttention>(machine.driver.messages[0]);
  EXPECT_EQ(+attention.kind, +GpuAttention::kKind);
  EXPECT_EQ(+attention.data_master, +kPixel);
  EXPECT_EQ(+attention.channel, pixels.channel);
  EXPECT_EQ(+attention.stamp, frame.pixels.value);
  EXPECT_EQ(buffer.use->most_used, 0u) << "it is not completed";

  machine.driver.control(GpuAcknowledgement{.kind = static_cast<u32>(GpuDeviceControl::kAcknowledge),
                                            .data_master = kPixel,
                                            .context = pixels.context()});
  machine.session.run_for(soc::kMillisecond);
  EXPECT_EQ(machine.driver.messages.size(), 1u);
  EXPECT_GT(buffer.use->most_used, 0u);
}

TEST_F(GpuDrawing, LaysItsBufferOutAnew) {
  machine.session.boot();
  ASSERT_TRUE(wait_for(draw(50).pixels));
  buffer.record->first_block = 1;
  buffer.record->wants_rebuild = 1;
  ASSERT_TRUE(wait_for(draw(20).pixels));
  EXPECT_EQ(buffer.record->wants_rebuild, 0u);
  EXPECT_EQ(buffer.page_list().size(), +host::GpuBuffer::kPagesOfBlock);
}

TEST_F(GpuDrawing, PassesOverSkippedWork) {
  machine.session.boot();
  ASSERT_TRUE(wait_for(draw(50, {.is_skipped = true}).pixels));
  ASSERT_TRUE(wait_for(pixels.submit({.duration = soc::kMicrosecond, .is_skipped = true})));
  EXPECT_TRUE(machine.gpu.runs.empty());
  ASSERT_TRUE(wait_for(draw(50).pixels));
  EXPECT_EQ(machine.gpu.runs.size(), 2u);
}

// Without vertex work before it.
TEST_F(GpuDrawing, RendersPlainWorkThatMakesWay) {
  host::GpuQueue& urgent = machine.driver.add_queue(kCompute);
  machine.session.boot();
  const host::GpuStamp last = pixels.submit({.duration = 100 * soc::kMicrosecond, .identifier = kPixels});
  machine.session.run_for(50 * soc::kMicrosecond);
  const host::GpuStamp first = urgent.submit({.duration = 30 * soc::kMicrosecond, .identifier = kUrgent});
  ASSERT_TRUE(wait_for(last));
  EXPECT_TRUE(first.is_reached());
  EXPECT_EQ(effort(kPixels), (Effort{2, 100 * soc::kMicrosecond}));
}

// More urgent work can come at any moment: before work has begun, while it runs, while it waits for memory.
TEST_F(GpuDrawing, MakesWayForMoreUrgentWorkAndGoesOn) {
  host::GpuQueue& urgent = machine.driver.add_queue(kCompute);
  machine.session.boot();
  u64 stops = 0;
  for (const soc::Time start_up : {soc::Time{300}, 20 * soc::kMicrosecond})
    for (soc::Time moment = 0; moment < 400 * soc::kMicrosecond; moment += 9 * soc::kMicrosecond) {
      SCOPED_TRACE(testing::Message() << "after " << moment << " with a start of " << start_up);
      machine.gpu.start_up = start_up;
      machine.gpu.runs.clear();
      const Frame frame = draw(100);
      machine.session.run_for(moment);
      ASSERT_TRUE(wait_for(urgent.submit({.duration = 30 * soc::kMicrosecond, .identifier = kUrgent})));
      ASSERT_TRUE(wait_for(frame.pixels));
      EXPECT_EQ(effort(kVertices).time, 50 * soc::kMicrosecond);
      EXPECT_EQ(effort(kPixels).time, 160 * soc::kMicrosecond) << "a part, and the rest";
      EXPECT_EQ(pages_in_use(), 0u);
      stops += effort(kVertices).runs + effort(kPixels).runs - 4;
    }
  EXPECT_GT(stops, 20u);
}
}  // namespace
