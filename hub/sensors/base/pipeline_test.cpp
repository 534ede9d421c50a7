#include "hub/sensors/base/pipeline.h"

#include <gtest/gtest.h>

#include <array>
#include <cstring>
#include <string>

#include "kernel/native/stopped.h"

void HMX_assert_fail(u64 value, const char*, u32) { throw Stopped(std::to_string(value)); }

namespace {
TEST(PipelineEvent, HasTheExpectedLayout) {
  constexpr HMX_buffer_geometry geometry(2, 6, 10);
  static_assert(geometry.size == 88 && HMX_buffer_geometry(4, 5, 10).entry_size == 44);
  alignas(4) std::array<std::byte, geometry.size> buffer;
  buffer.fill(std::byte{0xAA});
  const PipelineEvent event(geometry, buffer);
  std::array<u32, 12> layout;
  std::memcpy(layout.data(), buffer.data(), sizeof layout);
  EXPECT_EQ(layout, (std::array<u32, 12>{0, 6, 0, 8, 10, 0, 20, 6, 0, 28, 10, 0}));
  EXPECT_EQ(event.bytes_of(event.entries()[1].payload).data(), buffer.data() + 48 + 28);
  EXPECT_THROW(PipelineEvent(geometry, std::span(buffer).first(87)), Stopped);
}

struct Stage final : PipelineConsumer {
  explicit Stage(u32 limit) : limit(limit) {}
  HMX_buffer_geometry required_geometry() const override { return {1, 2, 3}; }
  u32 max_queued_events() const override { return limit; }
  bool try_process(PipelineEvent&) override { return !is_busy; }

  const u32 limit;
  bool is_busy = false;
};

// Pipelines exist as long as the program, so all tests share this one.
Stage first{2}, second{3};
PipelineManager pipeline{1};
std::string out;

struct SensorPipeline : testing::Test {
  static void SetUpTestSuite() {
    pipeline.append(first);
    pipeline.append(second);
    HMX_pipeline_summarize(pipeline);
    pipeline.set_sink(
        [](void*, const PipelineEvent& event) {
          event.for_each_report([&](auto report) { out += static_cast<char>(report[0]); });
        },
        nullptr);
  }
  ~SensorPipeline() {
    first.is_busy = second.is_busy = false;
    send('.');
  }
  static std::string send(char name) {
    out.clear();
    alignas(4) std::array<std::byte, 64> buffer;
    PipelineEvent event(pipeline.event_buffer_geometry(), buffer);
    const std::byte report[] = {static_cast<std::byte>(name)};
    event.write_report(report);
    pipeline.run(event);
    buffer.fill({});  // the event must not use the buffer after run() has returned
    return out;
  }
};

TEST_F(SensorPipeline, HasRoomForTheDataThatStagesAdd) {
  EXPECT_EQ(pipeline.event_buffer_geometry().header_size, 2u);
  EXPECT_EQ(pipeline.event_buffer_geometry().payload_size, 8u);
}

TEST_F(SensorPipeline, KeepsTheOrderWhileStagesAreBusy) {
  EXPECT_EQ(send('a'), "a");
  second.is_busy = true;
  for (const char name : {'b', 'c'}) EXPECT_EQ(send(name), "");
  second.is_busy = false;
  first.is_busy = true;
  EXPECT_EQ(send('d'), "bc");
  first.is_busy = false;
  EXPECT_EQ(send('e'), "de");
}

TEST_F(SensorPipeline, DropsTheOldestReportsWhenTooManyWait) {
  first.is_busy = true;
  for (const char name : {'a', 'b', 'c', 'd'}) EXPECT_EQ(send(name), "");
  first.is_busy = false;
  EXPECT_EQ(send('e'), "cde");
}
}  // namespace
