#include "display/blocks/statistics/light.h"

#include <gtest/gtest.h>

#include "display/native/pipe.h"
#include "kernel/native/chip.h"
#include "kernel/native/processor.h"
#include "kernel/threads/wait.h"

namespace {
constexpr u32 kControl = 0x94004, kStarts = 0x94048, kSizes = 0x94088;

struct Hardware : soc::RegisterStorage {
  u64 read(u64 offset, int width) override {
    constexpr u32 kLatches = 2;
    offset %= VelkoRegisterStream::kImmediateWriteOffset;
    const u64 value = RegisterStorage::read(offset, width);
    if (offset != kControl) return value;
    return has_new_sums ? value & ~u64{kLatches} : value;
  }
  void write(u64 offset, int width, u64 value) override {
    RegisterStorage::write(offset % VelkoRegisterStream::kImmediateWriteOffset, width, value);
  }
  bool has_new_sums = true;
};

struct LightStatistics : testing::Test {
  LightStatistics() {
    native_start_threads();
    pipe.stream.init({window.base, window.size, 1});
    block.did_boot();
    block.did_power_on();
  }
  GXVStatus call(LightStatisticsCommand function, u64 data = 0, u64 context = 0) {
    return block.alss_handler(function, data, context);
  }
  GXVStatus configure(u32 count) {
    const LightStatisticsSettings settings{{54, 183, 19}, count, {{10, 20, 30, 40}}};
    return call(kConfigureLightStatistics, reinterpret_cast<u64>(&settings));
  }
  void start_reports() {
    EXPECT_EQ(configure(1), GXV_OK);
    EXPECT_EQ(call(kSetLightStatisticsCallback, reinterpret_cast<u64>(&hear), reinterpret_cast<u64>(this)),
              GXV_OK);
    EXPECT_EQ(call(kEnableLightStatistics), GXV_OK);
  }
  static void hear(void* context, u32 message, const FrameLightSums* frame) {
    auto& self = *static_cast<LightStatistics*>(context);
    while (self.is_busy) sleep_for(1000);
    if (message == kLightSumsMeasured) self.frames.push_back(frame->frame);
    self.aborts += message == kLightMeasurementAborted;
  }
  void frame(u32 index) {
    EXPECT_EQ(block.program_frame({}, false), GXV_OK);
    block.int_handler(block.int_mask(), index);
  }
  void let_worker_run() {
    for (int i = 0; i < 20; ++i) KSQ_thread_yield();
  }

  NativeChip chip;
  NativePipe pipe;
  Hardware hardware;
  const NativeRegisterWindow window{0x2000'0000, 0x40'0000, hardware};
  GXV::UPBlock_ALSS_v1 block{pipe};
  std::vector<u32> frames;
  u32 aborts = 0;
  bool is_busy = false;  // whether the receiver of the frames is slow
};

TEST_F(LightStatistics, MeasuresWindowsThatTheSensorServiceSelects) {
  EXPECT_EQ(configure(17), GXV_INVALID);
  EXPECT_EQ(configure(1), GXV_OK);
  EXPECT_EQ(call(kSetLightStatisticsCallback, reinterpret_cast<u64>(&hear), reinterpret_cast<u64>(this)),
            GXV_OK);
  frame(0);
  let_worker_run();
  EXPECT_TRUE(frames.empty());
  EXPECT_EQ(call(kEnableLightStatistics), GXV_OK);
  for (const u32 index : {1, 1, 2}) frame(index);
  let_worker_run();
  // Each frame was delivered once.
  EXPECT_EQ(std::vector(frames.end() - 2, frames.end()), (std::vector<u32>{1, 2}));
  EXPECT_EQ(hardware.get(kControl) & 1, 1u);
  EXPECT_EQ(hardware.get(kStarts), 20u << 16 | 10);
  EXPECT_EQ(hardware.get(kSizes), 40u << 16 | 30);
  EXPECT_EQ(call(kDisableLightStatistics), GXV_OK);
  frame(3);
  let_worker_run();
  EXPECT_EQ(frames.back(), 2u);
  EXPECT_EQ(hardware.get(kControl), 2u) << "off, but a frame never withdraws a request for sums";
}

TEST_F(LightStatistics, SkipsFramesWhoseSumsCannotBeRead) {
  start_reports();
  frame(1);
  hardware.has_new_sums = false;
  for (const u32 index : {2, 3}) block.int_handler(block.int_mask(), index);
  hardware.has_new_sums = true;
  block.int_handler(block.int_mask(), 3);
  let_worker_run();
  EXPECT_EQ(std::vector(frames.end() - 2, frames.end()), (std::vector<u32>{1, 3}));
}

// While the host sleeps, the display is switched on for each picture, which is then always frame 1.
TEST_F(LightStatistics, SendsTheFirstFrameAfterEachPowerOn) {
  start_reports();
  frame(1);
  block.did_power_on();
  frame(1);
  let_worker_run();
  EXPECT_EQ(std::vector(frames.end() - 2, frames.end()), (std::vector<u32>{1, 1}));
}

TEST_F(LightStatistics, NotifiesASlowServiceOfLostFrames) {
  start_reports();
  is_busy = true;
  frames.clear();
  for (u32 i = 0; i < 20; ++i) frame(i);
  is_busy = false;
  chip.run_for(10 * soc::kMillisecond);
  let_worker_run();
  EXPECT_EQ(frames.size(), 8u);
  EXPECT_EQ(aborts, 1u);
  EXPECT_EQ(call(kEnableLightStatistics), GXV_OK);
  frame(100);
  let_worker_run();
  EXPECT_EQ(frames.back(), 100u);
}

TEST_F(LightStatistics, HostCanSelectTheMeasuredWindows) {
  const auto record = std::make_unique<GXVALSSConfig>();
  const auto set = [&] {
    return pipe.block_data.set_block_data(24, {},
                                          {reinterpret_cast<const u8*>(record.get()), sizeof *record});
  };
  EXPECT_EQ(set(), GXV_INVALID);
  record->version = 1;
  record->window_count = 2;
  record->windows[1] = {1, 2, 3, 4, 1};
  record->coefficients[2] = 256;
  EXPECT_EQ(set(), GXV_OK);
  record->coefficients[0] = 257;
  EXPECT_EQ(set(), GXV_INVALID);
  EXPECT_EQ(pipe.properties.set(GXV::RuntimeProperty::enableAmbientLightSensorStatistics, true), GXV_OK);
  frame(0);
  EXPECT_EQ(hardware.get(kStarts + 4), 2u << 16 | 1);
  EXPECT_EQ(hardware.get(kControl) & 1, 1u);
  EXPECT_EQ(pipe.published.at("ALSSWindowCount"), 16u);
}
}  // namespace
