// needs: images/gpufw
// Parameter buffers, which carry data from vertex work to pixel work, also when their memory runs out.
#include <algorithm>
#include <bit>

#include "gpu/protocol/streams.h"
#include "tests/gpu/drawing.h"

namespace {
using GpuBuffers = GpuDrawing;

TEST_F(GpuBuffers, ReturnTheirPagesAfterRendering) {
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
  EXPECT_EQ(buffer.use->max_used, 30u);
}

TEST_F(GpuBuffers, ResetTheirStatisticsOnRequest) {
  machine.session.boot();
  ASSERT_TRUE(wait_for(draw(30).pixels));
  buffer.use->reset_requested = 1;
  buffer.use->gap_10[0] = 5;  // belongs to the host and must not be reset
  ASSERT_TRUE(wait_for(draw(20).pixels));
  ASSERT_TRUE(machine.session.run_until([&] { return !buffer.use->reset_requested; }));
  EXPECT_EQ(buffer.use->max_used, 20u);
  EXPECT_EQ(buffer.use->gap_10[0], 5);
}

TEST_F(GpuBuffers, UseMemoryThatTheHostAddsDuringTheWork) {
  machine.session.boot();
  const Frame frame = draw(100);
  ASSERT_TRUE(machine.session.run_until([&] { return pages_in_use() > 0; }));
  buffer.add_block();
  buffer.add_block();
  ASSERT_TRUE(wait_for(frame.pixels));
  EXPECT_EQ(total_of(kVertices), (RunTotal{2, 50 * soc::kMicrosecond}));
  EXPECT_EQ(total_of(kPixels), (RunTotal{1, 80 * soc::kMicrosecond}));
  EXPECT_EQ(buffer.use->grown, 1u);
  EXPECT_EQ(pages_in_use(), 0u);

  std::vector<u32> pages(buffer.page_list().begin(), buffer.page_list().end());
  std::ranges::sort(pages);
  EXPECT_EQ(pages.size(), 4 * host::GpuBuffer::kPagesPerBlock);
  EXPECT_EQ(std::ranges::adjacent_find(pages), pages.end()) << "a page is listed twice";
}

// The firmware adds new pages to the list while the GPU returns others.
TEST_F(GpuBuffers, CanGrowWhilePixelWorkEnds) {
  machine.session.boot();
  for (soc::Time delay = 60 * soc::kMicrosecond; delay < 80 * soc::kMicrosecond; delay += 2000) {
    SCOPED_TRACE(delay);
    ASSERT_TRUE(wait_for(draw(20).vertices));
    machine.session.run_for(delay);
    buffer.add_block();
    ASSERT_TRUE(wait_for(draw(20).pixels));
    ASSERT_EQ(pages_in_use(), 0u);
  }
}

// Otherwise, the GPU would return pages to entries behind the end of the list.
TEST_F(GpuBuffers, GetOnlyPagesForWhichTheListHasSpace) {
  constexpr u32 kEntries = 40;
  buffer.record->page_list_size = kEntries * sizeof(u32);
  machine.session.boot();
  ASSERT_TRUE(wait_for(draw(60).pixels));
  EXPECT_LE(buffer.record->pages, kEntries);
}

TEST_F(GpuBuffers, CausePartialRendersIfTooSmall) {
  machine.session.boot();
  const Frame frame = draw(150);
  ASSERT_TRUE(wait_for(frame.pixels));
  EXPECT_EQ(total_of(kVertices), (RunTotal{3, 50 * soc::kMicrosecond}));
  EXPECT_EQ(total_of(kPixels).runs, 3u);
  EXPECT_EQ(vertices.times_of(frame.vertices).begin, machine.gpu.runs[0].begin * 24 / soc::kMicrosecond)
      << "the pauses for partial renders belong to the vertex work";
  EXPECT_EQ(pages_in_use(), 0u);
  EXPECT_EQ(buffer.use->resumed, 2u);
  ASSERT_TRUE(wait_for(draw(10).pixels));
  EXPECT_EQ(buffer.use->resumed, 2u);
  machine.driver.read_new_reports();
  ASSERT_EQ(machine.driver.statistics.size(), 1u);
  EXPECT_EQ(machine.driver.statistics[0].kind, kStatisticPartialRenders);
  EXPECT_EQ(std::bit_cast<GpuPartialRenderStatistic>(machine.driver.statistics[0]).count, 2u);
}

TEST_F(GpuBuffers, WaitForPagesThatOtherFramesReturn) {
  machine.session.boot();
  const Frame first = draw(50), second = draw(50, {.after = {first.vertices}});
  ASSERT_TRUE(wait_for(second.pixels));
  EXPECT_EQ(total_of(kVertices), (RunTotal{3, 100 * soc::kMicrosecond}));
  EXPECT_EQ(total_of(kPixels), (RunTotal{2, 160 * soc::kMicrosecond}));
  EXPECT_EQ(buffer.use->resumed, 0u);
}

TEST_F(GpuBuffers, TwoFramesCompleteEvenIfTheyExhaustOneBuffer) {
  machine.session.boot();
  const Frame first = draw(50), second = draw(50);
  ASSERT_TRUE(wait_for(second.pixels));
  EXPECT_TRUE(first.pixels.is_reached());
  EXPECT_EQ(pages_in_use(), 0u);
}

TEST_F(GpuBuffers, AskTheHostBeforeAPartialRender) {
  machine.session.boot();
  for (const bool is_granted : {true, false}) {
    SCOPED_TRACE(is_granted);
    machine.gpu.runs.clear();
    machine.driver.messages.clear();
    // In the first round, the work itself requires that the firmware requests permission. In the second round, a
    // setting requires it, which the host can change at run time.
    machine.state_area.at<GpuStateArea>().settings.partial_renders_need_permission = !is_granted;
    const Frame frame = draw(buffer.record->pages ? buffer.record->pages + 20 : 84,
                             {.partial_render_needs_permission = is_granted});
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
    EXPECT_EQ(total_of(kPixels).runs, is_granted ? 1u : 2u);
  }
}

// While the GPU is turning off, the firmware only starts work that running vertex work is waiting for. Here, the vertex
// work waits for a partial render, because the host has refused to add memory.
TEST_F(GpuBuffers, FrameCompletesIfPartialRenderIsAllowedDuringGpuPowerOff) {
  machine.enable_power_control();
  GpuStateArea& state = machine.state_area.at<GpuStateArea>();
  machine.session.boot();
  const Frame frame = draw(84, {.partial_render_needs_permission = true});
  ASSERT_TRUE(machine.session.run_until([&] { return !machine.driver.messages.empty(); }));
  const auto request = std::bit_cast<GpuPartialRenderRequest>(machine.driver.messages[0]);
  state.absolute_cap = 50;  // in percent: the GPU may run for half of each control period
  ASSERT_TRUE(machine.session.run_until([&] { return machine.driver.power->off_requested; }));
  machine.driver.control(
      GpuPartialRenderAnswer{.kind = static_cast<u32>(GpuDeviceControl::kAnswerPartialRender),
                             .instance = request.instance,
                             .token = request.token});
  EXPECT_TRUE(wait_for(frame.pixels));
}

// Two applications have run out of memory. The host adds memory for the first one, but still answers the firmware's
// request for it with a refusal.
TEST_F(GpuBuffers, TwoApplicationsContinueAfterTheHostRefusesMemory) {
  host::GpuBuffer& other_buffer = machine.driver.add_buffer(2);
  host::GpuQueue &other_vertices = machine.driver.add_queue(kVertex, 1),
                 &other_pixels = machine.driver.add_queue(kPixel, 1);
  machine.session.boot();
  const auto next_request = [&] {
    EXPECT_TRUE(machine.session.run_until([&] { return !machine.driver.messages.empty(); }));
    if (machine.driver.messages.empty()) return GpuPartialRenderRequest{};
    const auto request = std::bit_cast<GpuPartialRenderRequest>(machine.driver.messages[0]);
    machine.driver.messages.clear();
    return request;
  };
  const auto refuse = [&](const GpuPartialRenderRequest& request) {
    machine.driver.control(
        GpuPartialRenderAnswer{.kind = static_cast<u32>(GpuDeviceControl::kAnswerPartialRender),
                               .instance = request.instance,
                               .token = request.token});
  };
  for (u32 round = 0; round < 3; ++round) {
    const Frame frame = draw(buffer.record->pages ? buffer.record->pages + 20 : 84,
                             {.partial_render_needs_permission = true});
    const GpuPartialRenderRequest request = next_request();
    const host::GpuVertexResults geometry = machine.driver.add_geometry(other_buffer);
    const host::GpuStamp drawn = other_vertices.submit({.duration = 50 * soc::kMicrosecond,
                                                        .geometry = &geometry,
                                                        .pages = 84,
                                                        .rendered_by = &other_pixels,
                                                        .partial_render_needs_permission = true});
    const host::GpuStamp shown =
        other_pixels.submit({.duration = 50 * soc::kMicrosecond, .after = {drawn}, .geometry = &geometry});
    machine.session.run_for(200 * soc::kMicrosecond);
    buffer.add_block();
    refuse(request);
    refuse(request);
    ASSERT_TRUE(wait_for(frame.pixels));
    refuse(next_request());
    ASSERT_TRUE(wait_for(shown));
  }
}

TEST_F(GpuBuffers, EachFrameIsRenderedOnceEvenIfQueuesShareABuffer) {
  host::GpuQueue &other_vertices = machine.driver.add_queue(kVertex, 1),
                 &other_pixels = machine.driver.add_queue(kPixel, 1);
  machine.session.boot();
  std::vector<host::GpuVertexResults> geometries;
  for (u32 i = 0; i < 20; ++i) geometries.push_back(machine.driver.add_geometry(buffer));
  host::GpuStamp last[2];
  for (u32 i = 0; i < geometries.size(); ++i) {
    host::GpuQueue &drawing = i % 2 ? other_vertices : vertices, &rendering = i % 2 ? other_pixels : pixels;
    const host::GpuStamp drawn = drawing.submit({.duration = 50 * soc::kMicrosecond,
                                                 .geometry = &geometries[i],
                                                 .pages = 30,
                                                 .rendered_by = &rendering});
    last[i % 2] = rendering.submit({.duration = 100 * soc::kMicrosecond,
                                    .identifier = kPixels,
                                    .after = {drawn},
                                    .geometry = &geometries[i]});
  }
  for (const host::GpuStamp& stamp : last) ASSERT_TRUE(wait_for(stamp));
  EXPECT_EQ(total_of(kPixels).time, 20 * 100 * soc::kMicrosecond);
}

TEST_F(GpuBuffers, SeveralCanBeReleasedAtTheSameTime) {
  host::GpuBuffer* const buffers[] = {&buffer, &machine.driver.add_buffer(2)};
  machine.session.boot();
  const host::GpuVertexResults geometries[] = {machine.driver.add_geometry(*buffers[0]),
                                               machine.driver.add_geometry(*buffers[1])};
  host::GpuStamp last;
  for (const host::GpuVertexResults& geometry : geometries)
    last =
        vertices.submit({.duration = 50 * soc::kMicrosecond, .geometry = &geometry, .rendered_by = &pixels});
  const host::GpuStamp drawn = last;
  for (const host::GpuVertexResults& geometry : geometries)
    last = pixels.submit(
        {.duration = soc::kMicrosecond, .after = {drawn}, .geometry = &geometry, .is_skipped = true});
  ASSERT_TRUE(wait_for(last));
  machine.session.run_for(100 * soc::kMicrosecond);
  for (const host::GpuBuffer* const each : buffers)
    EXPECT_EQ(each->record->hardware_slot, +GpuParameterBuffer::kNone) << each->id;
}

// The second frame needs more pages than the buffer has.
TEST_F(GpuBuffers, GetTheirPagesBackFromFramesThatAreNotRendered) {
  machine.session.boot();
  for (const u32 pages : {20, 150}) {
    const host::GpuVertexResults geometry = machine.driver.add_geometry(buffer);
    const host::GpuStamp drawn = vertices.submit(
        {.duration = 50 * soc::kMicrosecond, .geometry = &geometry, .pages = pages, .rendered_by = &pixels});
    ASSERT_TRUE(wait_for(pixels.submit(
        {.duration = soc::kMicrosecond, .after = {drawn}, .geometry = &geometry, .is_skipped = true})));
    EXPECT_EQ(pages_in_use(), 0u);
  }
}

TEST_F(GpuBuffers, PageListIsRebuiltWhenTheHostRequestsIt) {
  machine.session.boot();
  ASSERT_TRUE(wait_for(draw(50).pixels));
  buffer.record->first_block = 1;
  buffer.record->needs_rebuild = 1;
  ASSERT_TRUE(wait_for(draw(20).pixels));
  EXPECT_EQ(buffer.record->needs_rebuild, 0u);
  EXPECT_EQ(buffer.page_list().size(), +host::GpuBuffer::kPagesPerBlock);
}

// The second frame waits until the buffer is empty. This needs the first frame's pixel work, which waits for compute
// work of a less urgent level.
TEST_F(GpuBuffers, ComputeWorkRunsWhileABufferWaitsForItsRebuild) {
  machine.enable_power_control();
  host::GpuQueue& compute = machine.driver.add_queue(kCompute, kGpuPriorityLevelCount - 1);
  machine.session.boot();
  const host::GpuVertexResults first = machine.driver.add_geometry(buffer),
                               second = machine.driver.add_geometry(buffer);
  const auto submit_vertices = [&](const host::GpuVertexResults& geometry) {
    return vertices.submit(
        {.duration = 50 * soc::kMicrosecond, .geometry = &geometry, .pages = 20, .rendered_by = &pixels});
  };
  ASSERT_TRUE(wait_for(submit_vertices(first)));
  buffer.record->needs_rebuild = 1;
  const host::GpuStamp last = submit_vertices(second);
  machine.session.run_for(100 * soc::kMicrosecond);
  const host::GpuStamp computed = compute.submit({.duration = soc::kMillisecond});
  pixels.submit({.duration = 80 * soc::kMicrosecond, .after = {computed}, .geometry = &first});
  EXPECT_TRUE(wait_for(last));
}

TEST_F(GpuBuffers, CanBeBoundToTheGpuByACommandStream) {
  host::GpuQueue& queue = machine.driver.add_queue(kCompute);
  machine.session.boot();
  ++*buffer.issued.record;  // announces another frame, so that the buffer stays bound after the frame below
  ASSERT_TRUE(wait_for(draw(20).pixels));
  const auto run = [&](bool binds) {
    GpuStreamWord word;
    word.type = KPQSKUCommandTypeParameterBuffer;
    word.buffer = buffer.id;
    word.is_vertex = 1;
    word.binds = binds;
    word.unbinds = !binds;
    machine.gpu.logs = true;
    machine.gpu.writes.clear();
    EXPECT_TRUE(wait_for(queue.submit({.duration = soc::kMicrosecond, .program = {word.word}})));
    return std::ranges::count(machine.gpu.writes, soc::RegisterStorage::Write{0x14438, 4, buffer.id});
  };
  EXPECT_EQ(run(true), 1);
  EXPECT_EQ(buffer.record->hardware_slot, static_cast<s32>(buffer.id));
  EXPECT_EQ(run(false), 0);
  EXPECT_EQ(buffer.record->hardware_slot, +GpuParameterBuffer::kNone);
  ASSERT_TRUE(wait_for(draw(20).pixels));
  EXPECT_EQ(buffer.record->hardware_slot, static_cast<s32>(buffer.id));
}
}  // namespace
