// needs: images/gpufw
// Frames: vertex work, and the pixel work that renders it.
#include "tests/gpu/drawing.h"

#include <bit>

#include "gpu/protocol/streams.h"

namespace {
TEST_F(GpuDrawing, WaitsForTheHostsAcknowledgementAfterAPartialRender) {
  machine.session.boot();
  const Frame frame = draw(100, {.needs_acknowledgement = true});
  ASSERT_TRUE(wait_for(frame.pixels));
  const Frame next = draw(10);
  ASSERT_TRUE(wait_for(next.pixels));
  machine.session.run_for(soc::kMillisecond);
  ASSERT_EQ(machine.driver.messages.size(), 1u);
  const auto attention = std::bit_cast<GpuAcknowledgementRequest>(machine.driver.messages[0]);
  EXPECT_EQ(+attention.kind, +GpuAcknowledgementRequest::kKind);
  EXPECT_EQ(+attention.data_master, +kPixel);
  EXPECT_EQ(+attention.channel, pixels.channel);
  EXPECT_EQ(+attention.stamp, frame.pixels.value);
  EXPECT_EQ(buffer.use->max_used, 0u) << "it is not completed";

  machine.driver.control(GpuAcknowledgement{.kind = static_cast<u32>(GpuDeviceControl::kAcknowledge),
                                            .data_master = kPixel,
                                            .context = pixels.context()});
  machine.session.run_for(soc::kMillisecond);
  EXPECT_EQ(machine.driver.messages.size(), 1u);
  EXPECT_GT(buffer.use->max_used, 0u);
}

TEST_F(GpuDrawing, ProgramsTheRegistersForPartialRenders) {
  constexpr u64 kControl = u64{0xF} << 56 | 1, kLoads = 1 << 16;
  const struct {
    u32 is_part, parts;
    std::vector<std::pair<u64, u64>> writes;  // in their order
  } cases[] = {
      {1,
       0,
       {{0x15378, 8},
        {0x15380, 9},
        {0x10038, kLoads},
        {0x15058, 0},
        {0x15358, 0x20},
        {0x15330, 4},
        {0x153C8, 5},
        {0x15340, 6},
        {0x153D8, 7},
        {0x15318, 0xC'0001}}},
      {0,
       2,
       {{0x15368, 1},
        {0x15370, 2},
        {0x10038, kLoads},
        {0x15058, 0},
        {0x15308, 0x203},
        {0x15328, 4},
        {0x153C0, 5},
        {0x15338, 6},
        {0x153D0, 7},
        {0x15318, kControl | 0xC000}}},
      {1,
       1,
       {{0x15378, 8},
        {0x15380, 9},
        {0x15368, 1},
        {0x15370, 2},
        {0x10038, 0},
        {0x15058, 0},
        {0x15358, 0x20},
        {0x15330, 4},
        {0x153C8, 5},
        {0x15340, 6},
        {0x153D8, 7},
        {0x15308, 0x203},
        {0x15328, 4},
        {0x153C0, 5},
        {0x15338, 6},
        {0x153D0, 7},
        {0x15318, 0xC'C001}}},
      {0, 0, {}},
  };
  host::GpuQueue& queue = machine.driver.add_queue(kCompute);
  const auto picture = machine.pool.add<GpuPixelWork>();
  machine.session.boot();
  machine.gpu.logs = true;
  for (const auto& [is_part, parts, writes] : cases) {
    SCOPED_TRACE(testing::Message() << is_part << " " << parts);
    *picture.record = {.buffer = buffer.record,
                       .value_15368 = 1,
                       .value_15370 = 2,
                       .value_15318 = kControl,
                       .word_658 = 1,
                       .value_15330 = 4,
                       .value_153c8 = 5,
                       .word_688 = 1,
                       .value_15340 = 6,
                       .value_153d8 = 7,
                       .value_15378 = 8,
                       .value_15380 = 9,
                       .value_15308 = 3,
                       .partial_render_requested = is_part,
                       .partial_renders = parts,
                       .loads_last = 1};
    machine.gpu.set(0x15358, 0);
    machine.gpu.writes.clear();
    GpuStreamWord word;
    word.type = KPQSKUCommandTypeFragmentCounter;
    const auto run = [&](bool begins) {
      word.is_start = begins;
      const u64 address = picture.address;
      EXPECT_TRUE(wait_for(queue.submit(
          {.duration = soc::kMicrosecond,
           .program = {word.word, static_cast<u32>(address), static_cast<u32>(address >> 32)}})));
    };
    run(true);
    std::vector<std::pair<u64, u64>> written;
    for (const soc::RegisterStorage::Write& write : machine.gpu.writes)
      if ((write.offset >= 0x15000 && write.offset < 0x15400) || write.offset == 0x10038)
        written.emplace_back(write.offset, write.value);
    EXPECT_EQ(written, writes);
    EXPECT_EQ(picture->partial_renders, parts + is_part);
    EXPECT_EQ(machine.driver.pixel->rendering_parts, is_part);
    if (!is_part) continue;
    const u32 done = buffer.record->partial_renders_done;
    run(false);
    EXPECT_EQ(picture->partial_render_requested, 0u);
    EXPECT_EQ(machine.driver.pixel->rendering_parts, 0u);
    EXPECT_EQ(buffer.record->partial_renders_done, done + 1);
  }
}

TEST_F(GpuDrawing, DoesNotRunWorkThatTheHostMarkedAsSkipped) {
  machine.session.boot();
  ASSERT_TRUE(wait_for(draw(50, {.is_skipped = true}).pixels));
  ASSERT_TRUE(wait_for(pixels.submit({.duration = soc::kMicrosecond, .is_skipped = true})));
  EXPECT_TRUE(machine.gpu.runs.empty());
  ASSERT_TRUE(wait_for(draw(50).pixels));
  EXPECT_EQ(machine.gpu.runs.size(), 2u);
}

// The GPU's registers still contain the times of the previous frame.
TEST_F(GpuDrawing, ReportsNoTimesForSkippedWork) {
  machine.session.boot();
  ASSERT_TRUE(wait_for(draw(10).pixels));
  const Frame skipped = draw(10, {.is_skipped = true});
  ASSERT_TRUE(wait_for(skipped.pixels));
  for (const auto& [queue, stamp] : {std::pair{&vertices, skipped.vertices}, {&pixels, skipped.pixels}}) {
    EXPECT_EQ(queue->times_of(stamp).begin, 0u);
    EXPECT_EQ(queue->times_of(stamp).end, 0u);
  }
}

TEST_F(GpuDrawing, ResumesPreemptedPixelWork) {
  host::GpuQueue& urgent = machine.driver.add_queue(kCompute);
  machine.session.boot();
  const host::GpuStamp last = pixels.submit({.duration = 100 * soc::kMicrosecond, .identifier = kPixels});
  machine.session.run_for(50 * soc::kMicrosecond);
  const host::GpuStamp first = urgent.submit({.duration = 30 * soc::kMicrosecond, .identifier = kUrgent});
  ASSERT_TRUE(wait_for(last));
  EXPECT_TRUE(first.is_reached());
  EXPECT_EQ(total_of(kPixels), (RunTotal{2, 100 * soc::kMicrosecond}));
}

TEST_F(GpuDrawing, RestartsPixelWorkPreemptedBeforeItBegan) {
  host::GpuQueue& urgent = machine.driver.add_queue(kCompute);
  machine.gpu.start_up = 50 * soc::kMicrosecond;
  machine.session.boot();
  const host::GpuStamp last = pixels.submit({.duration = 100 * soc::kMicrosecond, .identifier = kPixels});
  machine.session.run_for(30 * soc::kMicrosecond);
  ASSERT_TRUE(wait_for(urgent.submit({.duration = 50 * soc::kMicrosecond, .identifier = kUrgent})));
  ASSERT_TRUE(wait_for(last));
  EXPECT_EQ(total_of(kPixels), (RunTotal{1, 100 * soc::kMicrosecond}));
}

// The second frame runs out of memory while the pixel work of the first frame still waits. That pixel work does not run,
// because the first frame has no geometry, so it returns no memory.
TEST_F(GpuDrawing, DoesNotWaitForeverForMemoryOfASkippedFrame) {
  machine.session.boot();
  for (u32 i = 0; i < 2; ++i) pixels.submit({.duration = 500 * soc::kMicrosecond});
  draw(10, {.is_skipped = true});
  EXPECT_TRUE(wait_for(draw(100).pixels));
}

TEST_F(GpuDrawing, CompletesFramesPreemptedAtAnyMoment) {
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
      EXPECT_EQ(total_of(kVertices).time, 50 * soc::kMicrosecond);
      EXPECT_EQ(total_of(kPixels).time, 160 * soc::kMicrosecond) << "a part, and the rest";
      EXPECT_EQ(pages_in_use(), 0u);
      stops += total_of(kVertices).runs + total_of(kPixels).runs - 4;
    }
  EXPECT_GT(stops, 20u);
}

// A performance limit requires that the GPU is off for a part of the time. This is delayed by vertex work that has no
// memory and whose partial render waits for an event. Other frames must not wait, too.
TEST_F(GpuDrawing, ContinuesWhileAnotherFrameWaitsForMemoryAndAnEvent) {
  machine.enable_power_control();
  machine.state_area.at<GpuStateArea>().absolute_cap = 50;
  host::GpuQueue &waiting_vertices = machine.driver.add_queue(kVertex, 1),
                 &waiting_pixels = machine.driver.add_queue(kPixel, 1);
  const host::GpuVertexResults geometry = machine.driver.add_geometry(machine.driver.add_buffer(1));
  const host::GpuStamp event{machine.pool.add<u32>(), 1, kNoGpuChannel};
  machine.session.boot();
  const host::GpuStamp first = waiting_vertices.submit({.duration = 50 * soc::kMicrosecond,
                                                        .geometry = &geometry,
                                                        .pages = 100,
                                                        .rendered_by = &waiting_pixels});
  waiting_pixels.submit({.duration = 50 * soc::kMicrosecond, .after = {first, event}, .geometry = &geometry});
  machine.session.run_for(20 * soc::kMillisecond);
  EXPECT_TRUE(wait_for(draw(1).pixels));
}
}  // namespace
