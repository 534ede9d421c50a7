#include "display/framebuffer/frame_info.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "display/native/host.h"
#include "display/protocol/driver_calls.h"

namespace {
using GXV::FrameInfoBuffer;

struct FrameInfoTest : testing::Test {
  FrameInfoTest() {
    host.answer(driver_calls::property_changed, [](u32, u32) {});
    host.answer(driver_calls::frame_info_start, [this](u64, u32, u32) { return u32{is_wanted}; });
    host.answer(driver_calls::frame_info_chunk, [this](const FrameInfoChunk& chunk) {
      EXPECT_EQ(chunk.size, 55 * chunk.count);
      chunks.push_back(chunk.count);
      for (u32 i = 0; i < chunk.count; ++i) frames.push_back(static_cast<u32>(chunk.records[i].time));
      return u32{1};
    });
    host.answer(driver_calls::frame_info_end, [this](const FrameInfoFile& file) {
      path = file.path;
      return u32{1};
    });
  }
  void record(u32 count) {
    for (u32 i = 0; i < count; ++i) buffer.add({.time = i});
  }
  GXVStatus set(bool on) { return properties.set(GXV::RuntimeProperty::frameInfoTraceEnable, on); }

  GXV::PropMgr properties;
  FrameInfoBuffer buffer{properties};
  NativeHost host;
  bool is_wanted = true;
  std::vector<u32> chunks, frames;
  std::string path;
};

TEST_F(FrameInfoTest, SendsTheRecordsToTheHost) {
  record(5);  // ignored because the trace is off
  ASSERT_EQ(set(true), GXV_OK);
  record(74);
  ASSERT_EQ(set(true), GXV_OK);  // the trace is already on, so this has no effect
  ASSERT_EQ(set(false), GXV_OK);
  EXPECT_EQ(chunks, (std::vector<u32>{74, 0}));
  EXPECT_EQ(frames.back(), 73u);
  EXPECT_FALSE(path.empty());
}

TEST_F(FrameInfoTest, KeepsTheLatestFrames) {
  ASSERT_EQ(set(true), GXV_OK);
  record(FrameInfoBuffer::kMaxRecords + 10);
  ASSERT_EQ(set(false), GXV_OK);
  EXPECT_EQ(frames.size(), FrameInfoBuffer::kMaxRecords);
  EXPECT_EQ(frames.front(), 10u);
}

TEST_F(FrameInfoTest, KeepsRecordsUntilTheHostAcceptsThem) {
  ASSERT_EQ(set(true), GXV_OK);
  record(3);
  is_wanted = false;
  EXPECT_EQ(set(false), GXV_ERROR);
  is_wanted = true;
  EXPECT_EQ(set(false), GXV_OK);
  EXPECT_EQ(frames.size(), 3u);
}
}  // namespace
