#include "display/burnin/block.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <functional>
#include <random>

#include "display/burnin/processor/map_decoder.h"
#include "display/native/io_memory.h"
#include "display/native/pipe.h"
#include "host/display/burnin_host.h"
#include "kernel/host/kdebug.h"
#include "kernel/native/chip.h"
#include "kernel/native/processor.h"
#include "kernel/native/syslog.h"
#include "kernel/threads/wait.h"
#include "kernel/time/timer.h"

const KdebugEvent* _ksq_kdebug_record(u32, u32, u64, u64, u64, u64, u64) { return nullptr; }

namespace {
void ignore_status(GXVStatus) {}

using GXV::RuntimeProperty;
using Block = GXV::UPBlock_BICS_v4;
// The factor that converts captured statistics to the history. In the history, 32 is the load at 1000 nits. In the
// statistics, 32 is the load at the upper end of the current brightness band: 700 nits for the 650 nits in these tests.
// The load grows with the brightness to the power of 1.5.
const double kUnit = std::pow(0.7, 1.5);
constexpr u32 kWidth = 140, kHeight = 30, kSamples = kWidth * kHeight, kControl = 0x90004;

struct BurnInBlockTest : testing::Test {
  BurnInBlockTest() {
    native_start_threads();
    pipe.width = kWidth;
    pipe.height = kHeight;
    pipe.product["coverglass-serial-number"] = {'g', 'l', 'a', 's', 's'};
    block.did_boot();
    block.did_power_on();
    block.set_level(650 << 16);
    EXPECT_TRUE(block.set_processor(BICProcessor::create(BICProcessor::kOnDevice)));
    EXPECT_TRUE(block.alloc_early_buffers() && block.alloc_late_buffers());
  }

  void frame(bool is_passthrough = false) {
    EXPECT_EQ(block.program_frame(*request, is_passthrough), GXV_OK);
    block.frame_done(0);
    block.release_retired_tables(request->swap.swap_id);
  }
  void settle() {
    for (int i = 0; i < 100; ++i) KSQ_thread_yield();
  }
  u32 reg(u32 offset) { return static_cast<u32>(pipe.registers.get(offset)); }

  // Simulates the hardware's statistics of the displayed picture.
  static u8 worn(u32 x, u32 y, u32 channel) { return static_cast<u8>(x * (channel + 1) + 3 * y); }
  void show() {
    for (u32 c = 0; c < 3; ++c) {
      const auto bytes = native_io_memory(reg(0x90830 + 4 * c));
      for (u32 i = 0; i < kSamples; ++i) bytes[i] = worn(i % kWidth, i / kWidth, c);
    }
  }
  // Shows the picture in `frames` frames of `seconds` each, and lets the other threads process the statistics of each
  // frame.
  void show_for(u32 seconds, u32 frames = 30) {
    frame();
    show();
    for (u32 i = 0; i < frames; ++i) {
      sleep_for(seconds * 1'000'000);
      frame();
      settle();
    }
  }
  void make_tables() {
    EXPECT_EQ(block.request_update(), GXV_OK);
    settle();
    EXPECT_EQ(block.state(), Block::kRunning);
    frame();
  }

  NativeChip chip;
  NativePipe pipe;
  Block block{pipe};
  const Ref<GXV::SwapRequest> request = make<GXV::SwapRequest>();
  host::BurnInHost burn_in{{[this](u32 type, auto parameters, auto record) {
                              return CallStatus(pipe.block_data.get_block_data(type, parameters, record));
                            },
                            [this](u32 type, auto parameters, auto record) {
                              return CallStatus(pipe.block_data.set_block_data(type, parameters, record));
                            },
                            [] { KSQ_thread_yield(); }}};
};

TEST_F(BurnInBlockTest, RejectsASecondHistoryFromTheSameDriver) {
  EXPECT_EQ(block.state(), Block::kAwaitHistory);
  EXPECT_EQ(burn_in.send_history(std::vector<u32>(5)), CallStatus(GXV_INVALID));
  EXPECT_EQ(burn_in.send_history({}), CallStatus());
  EXPECT_EQ(block.state(), Block::kRunning);
  EXPECT_EQ(burn_in.send_history({}), CallStatus(GXV_TOO_LATE));
  block.await_history();  // the next driver must send the history again
  EXPECT_EQ(block.state(), Block::kAwaitHistory);
  EXPECT_EQ(burn_in.send_history({}), CallStatus());
  EXPECT_EQ(burn_in.send_history({}), CallStatus(GXV_TOO_LATE));
}

TEST_F(BurnInBlockTest, AddsTheStatisticsToTheHistory) {
  burn_in.send_history({});
  show_for(100);
  const auto [code, words] = burn_in.read_history();
  ASSERT_EQ(code, CallStatus());
  ASSERT_EQ(words.size(), 3 * kSamples + 2);
  const double weight = 100 * kUnit;
  for (u32 c = 0; c < 3; ++c)
    for (u32 i = 0; i < kSamples; i += 71)
      EXPECT_NEAR(words[c * kSamples + i], 30 * weight * worn(i % kWidth, i / kWidth, c), 2);
  EXPECT_EQ(words[3 * kSamples], 3000u);  // the time for which the panel was on, in seconds
}

// The host saves the history before a restart. Wear from the picture on the panel, which may have been displayed for
// hours, would otherwise be lost.
TEST_F(BurnInBlockTest, HistoryIncludesWearFromThePictureStillDisplayed) {
  constexpr u32 kHour = 3600, kHours = 3;
  burn_in.send_history({});
  frame();
  show();
  for (u32 i = 0; i < kHours; ++i) sleep_for(kHour * 1'000'000);
  const auto words = burn_in.read_history().words;
  ASSERT_EQ(words.size(), 3 * kSamples + 2);
  for (u32 i = 0; i < kSamples; i += 71)
    EXPECT_NEAR(words[i], kHours * kHour * kUnit * worn(i % kWidth, i / kWidth, 0), 1);
}

// The host saves the history regularly, also while the panel stays on for days.
TEST_F(BurnInBlockTest, SavingTheHistoryPublishesThePanelsHoursOfUse) {
  constexpr u32 kHour = 3'600'000'000, kHours = 3;  // kHour: in microseconds
  burn_in.send_history({});
  for (u32 i = 0; i < kHours; ++i) sleep_for(kHour);
  EXPECT_EQ(burn_in.read_history().code, CallStatus());
  EXPECT_EQ(pipe.published["Time"], kHours);
}

// First alternates between a black and a light picture. Then shows only the light one, and switches the panel off for a
// while after each frame.
TEST_F(BurnInBlockTest, WearGrowsWithThePicturesDisplayTime) {
  constexpr u32 kTurns = 40;
  constexpr u8 kLight = 60;
  burn_in.send_history({});
  const auto show_light = [&](u8 light) {
    frame();
    settle();
    for (u32 c = 0; c < 3; ++c) std::ranges::fill(native_io_memory(reg(0x90830 + 4 * c)), light);
  };
  double expected = 0;
  for (const bool is_look : {false, true})
    for (const u32 milliseconds : {300, 500, 900, 1000, 1900}) {
      for (u32 i = 0; i < kTurns; ++i) {
        show_light(is_look || i % 2 ? kLight : 0);
        sleep_for(milliseconds * 1000);
        if (!is_look) continue;
        block.did_stop();
        block.will_power_off();
        sleep_for(10'000'000);
        block.did_power_on();
      }
      const double before = std::exchange(
          expected, expected + (is_look ? kTurns : kTurns / 2) * milliseconds / 1000.0 * kLight * kUnit);
      EXPECT_NEAR(burn_in.read_history().words[5], expected, 0.02 * (expected - before))
          << milliseconds << is_look;
    }
}

// An animation lights the panel in the first half of every second.
TEST_F(BurnInBlockTest, CountsAnimationsThatRepeatEverySecond) {
  constexpr u32 kSeconds = 200;
  constexpr u8 kLight = 60;
  burn_in.send_history({});
  for (const u32 frames_per_second : {10, 12})
    for (u32 i = 0; i < kSeconds * frames_per_second; ++i) {
      frame();
      settle();
      const u8 light = i % frames_per_second < frames_per_second / 2 ? kLight : 0;
      for (u32 c = 0; c < 3; ++c) std::ranges::fill(native_io_memory(reg(0x90830 + 4 * c)), light);
      sleep_for(1'000'000 / frames_per_second);
    }
  const double expected = kSeconds * kLight * kUnit;
  EXPECT_NEAR(burn_in.read_history().words[5], expected, 0.05 * expected);
}

// Answers each command with a given status, on its own thread.
struct FailingProcessor final : BICProcessor {
  bool supports_scale(BicSubsampling) override { return true; }
  u32 history_bytes(BicSubsampling) const override { return sizeof(u32); }
  GXVStatus run_init(const Command&) override { return GXV_OK; }
  GXVStatus run_update(const Command& command) override {
    const auto& [memory, offsets] = *command.usage;
    // Only the last sample is checked, because all samples are treated alike.
    if (answer == GXV_OK) taken += memory.as<u32>()[offsets[2] / sizeof(u32) + kSamples - 1];
    return answer;
  }
  BicResult run_gain_calculation(const Command&) override { return {answer}; }
  BicResult run_history_export(const Command&) override { return {answer}; }
  GXVStatus create_bim_report(BimRecord&) override { return answer; }
  GXVStatus create_tbim_report(TbimRecord&) override { return answer; }

  GXVStatus answer = GXV_OK;
  u64 taken = 0;
};

struct FailingProcessorTest : BurnInBlockTest {
  FailingProcessorTest() {
    block.set_processor(std::unique_ptr<BICProcessor>(processor));
    EXPECT_TRUE(block.alloc_late_buffers());
    burn_in.send_history({});
    settle();
  }
  FailingProcessor* const processor = new FailingProcessor;
};

TEST_F(FailingProcessorTest, StatisticsAreSentAgainAfterAFailure) {
  for (const GXVStatus answer : {GXV_NOT_READY, GXV_ERROR, GXV_OK}) {
    processor->answer = answer;
    show_for(100);
  }
  EXPECT_NEAR(processor->taken, 90 * 100 * kUnit * worn(kWidth - 1, kHeight - 1, 2), 2);
}

TEST_F(FailingProcessorTest, RepeatsACalculationThatFailedForLackOfMemory) {
  processor->answer = GXV_NO_MEMORY;
  EXPECT_EQ(block.request_update(), GXV_OK);
  settle();
  frame();
  EXPECT_EQ(reg(kControl), 2u);
  processor->answer = GXV_OK;
  show_for(1, 2);
  EXPECT_EQ(reg(kControl), 3u);
}

TEST_F(BurnInBlockTest, BrightnessChangesDoNotRewriteTheLoadMeasurementTables) {
  constexpr u32 kBrightest = 0x9279C;  // the last entry of the first colour's light table
  frame();
  EXPECT_EQ(reg(kBrightest), 32u);
  pipe.registers.set(kBrightest, 0);
  block.set_level(600 << 16);
  frame();
  EXPECT_EQ(reg(kBrightest), 0u);
  block.will_power_off();
  block.did_power_on();
  frame();
  EXPECT_EQ(reg(kBrightest), 32u);
}

TEST_F(BurnInBlockTest, CompensatesForTheWearInTheHistory) {
  burn_in.send_history({});
  show_for(120);
  EXPECT_EQ(reg(kControl), 2u);
  make_tables();
  EXPECT_EQ(reg(kControl), 3u);
  const auto words = burn_in.read_history().words;
  double highest = 0;
  for (u32 c = 0; c < 3; ++c) {
    const auto entries = native_io_memory(reg(0x90140 + 4 * c)),
               data = native_io_memory(reg(0x90170 + 4 * c));
    const u32* const table = reinterpret_cast<const u32*>(entries.data());
    BicSampleRun run;
    for (u32 i = 0; i < kSamples; i += 53) {
      const u32 x = i % kWidth, y = i / kWidth;
      ASSERT_TRUE(decode_bic_map_run({}, table[2 * y + x / 128], data.first(reg(0x9017C + 4 * c)), run));
      const double time = bics_params(30).ageing_time[c];
      EXPECT_NEAR(run[x % 128], 2048 * (std::exp(std::pow(words[c * kSamples + i] / 32.0 / time, 0.6)) - 1),
                  0.51);
    }
    for (u32 i = 0; i < kSamples; ++i)
      highest = std::max(
          highest,
          std::exp(std::pow(words[c * kSamples + i] / 32.0 / bics_params(30).ageing_time[c], 0.6)) - 1);
  }
  EXPECT_NEAR(reg(0x9010C), 0x1p24 / (1 + highest), 100);
  EXPECT_EQ(reg(0x91000), 1u << 18);
  frame(true);
  EXPECT_EQ(reg(kControl), 2u);  // passthrough frames are not compensated
}

TEST_F(BurnInBlockTest, WritesNothingIfNothingHasChanged) {
  burn_in.send_history({});
  show_for(120);
  make_tables();
  frame();
  for (const u32 offset : {kControl, 0x90140u, 0x9010Cu, 0x90818u}) pipe.registers.set(offset, 0x1234);
  frame();
  for (const u32 offset : {kControl, 0x90140u, 0x9010Cu, 0x90818u}) EXPECT_EQ(reg(offset), 0x1234u);
}

TEST_F(BurnInBlockTest, BrightnessChangesDoNotRewriteUnchangedTables) {
  constexpr u32 kRelativeLevel = 0x90108, kExposure = 0x91000;
  burn_in.send_history({});
  show_for(120);
  make_tables();
  const auto exposure_at = [&](u32 nits) {
    pipe.registers.set(kExposure, 0);
    block.set_level(nits << 16);
    frame();
    EXPECT_EQ(reg(kRelativeLevel), (nits << 18) / 1000);
    return reg(kExposure);
  };
  EXPECT_EQ(exposure_at(600), 0u);
  // Above 1000 nits, the exposure table must cover a larger range of brightness, so it is written again.
  EXPECT_EQ(exposure_at(1001), 1u << 18);
}

TEST_F(BurnInBlockTest, WarmPanelsWearFaster) {
  constexpr u32 kWear = 0x92510;  // register with the wear factor of the panel's coldest part; 32: 1.0
  struct : PanelTemperatures {
    std::span<const u32> axis(u32) const override { return {}; }
    s32 cell_temperature(u32, u32) const override { return 50 << 16; }
  } warm;
  frame();
  EXPECT_EQ(reg(kWear), 32u);
  block.attach_temperature_1d(&warm);
  frame();
  EXPECT_NEAR(reg(kWear), 32 / std::pow(0.6, 2), 1);
}

TEST_F(BurnInBlockTest, HostCanDisableStatistics) {
  frame();
  EXPECT_EQ(reg(kControl), 2u);
  block.set_statistics_allowed(false);
  frame();
  EXPECT_EQ(reg(kControl), 0u);
  sleep_for(5'000'000);
  frame();
  settle();
  bic_protocol::StatusReport status;
  EXPECT_EQ(burn_in.report(bic_protocol::kStatus, status), CallStatus());
  EXPECT_EQ(status.frames, 0u);
  block.set_statistics_allowed(true);
  frame();
  EXPECT_EQ(reg(kControl), 2u);
}

TEST_F(BurnInBlockTest, TogglingCompensationRequiresAFrameForTheWholePanel) {
  burn_in.send_history({});
  show_for(120);
  make_tables();
  frame();
  GXV::ActiveRegion region{.request = *request, .requested = {}};
  EXPECT_TRUE(block.is_ready(region));
  for (const bool on : {false, true}) {
    EXPECT_EQ(pipe.properties.set(RuntimeProperty::enableBIC, on), GXV_OK);
    EXPECT_FALSE(block.is_ready(region));
    frame();
    EXPECT_TRUE(block.is_ready(region));
  }
}

TEST_F(BurnInBlockTest, ReportsTheMemoryTrafficPerPanelLine) {
  const std::array<float, 129> record{};
  float first = 5, second = 7;
  for (const bool accumulate : {false, true}) block.accumulate_stats(record, &first, &second, accumulate);
  EXPECT_EQ(first, 2 * kWidth * 3.375f);
  block.will_power_off();
  block.accumulate_stats(record, &first, &second, true);
  EXPECT_EQ(second, 2 * kWidth * 3.375f);
}

TEST_F(BurnInBlockTest, RestoresEverythingAfterPowerOff) {
  burn_in.send_history({});
  show_for(120);
  make_tables();
  const u32 address = reg(0x90140), headroom = reg(0x9010C);
  block.did_stop();
  EXPECT_EQ(reg(kControl), 0u);
  block.will_power_off();
  EXPECT_EQ(burn_in.read_history().code, CallStatus(GXV_UNSUPPORTED));
  for (const u32 offset : {0x90140u, 0x9010Cu, 0x90830u}) pipe.registers.set(offset, 0);
  block.did_power_on();
  frame();
  EXPECT_EQ(reg(kControl) & 3, 3u);
  EXPECT_EQ(reg(0x90140), address);
  EXPECT_EQ(reg(0x9010C), headroom);
  EXPECT_NE(reg(0x90830), 0u);
}

TEST_F(BurnInBlockTest, DoesNotOverwriteTablesThatAreInUse) {
  burn_in.send_history({});
  show_for(120);
  make_tables();
  for (u32 i = 1; i <= 5; ++i) {
    request->swap.swap_id = i;
    const u32 before = reg(0x90140);
    EXPECT_EQ(block.request_update(), GXV_OK);
    EXPECT_EQ(block.request_update(), GXV_OK);  // delayed until the previous maps are no longer in use
    settle();
    EXPECT_EQ(reg(0x90140), before);
    frame();
    EXPECT_NE(reg(0x90140), before);
    settle();
    frame();
  }
}

TEST_F(BurnInBlockTest, WritesTheTablesAgainIfAFrameWasNotApplied) {
  burn_in.send_history({});
  show_for(120);
  make_tables();
  block.did_power_on();
  EXPECT_EQ(block.request_update(), GXV_OK);
  settle();
  request->swap.swap_id = 1;
  EXPECT_EQ(block.program_frame(*request, false), GXV_OK);
  const u32 address = reg(0x90140);
  pipe.registers.set(0x90140, 0);
  block.mark_all_registers_dirty();
  request->swap.swap_id = 2;
  frame();
  EXPECT_EQ(reg(0x90140), address);
  make_tables();  // only succeeds if the previous tables were released
  EXPECT_NE(reg(0x90140), address);
}

TEST_F(BurnInBlockTest, AcceptsOnlyValidCompensationFromTheHost) {
  burn_in.send_history({});
  EXPECT_EQ(burn_in.read_compensation().code, CallStatus(GXV_UNSUPPORTED));  // there are no maps yet
  show_for(120);
  make_tables();
  const u32 headroom = reg(0x9010C);
  const auto [code, words] = burn_in.read_compensation();
  ASSERT_EQ(code, CallStatus());
  const auto damaged = [&](std::size_t word, u32 change) {
    auto other = words;
    other[word] ^= change;
    return burn_in.send_compensation(other);
  };
  const u32 before = reg(0x90140);
  EXPECT_EQ(damaged(words.size() - 100, 1), CallStatus(GXV_OUT_OF_RANGE));
  EXPECT_EQ(damaged(1 + 34, 1), CallStatus(GXV_INVALID));  // identifier of another panel
  EXPECT_EQ(native_syslog.back(), "GXV bic_header_verify: invalid BIC header\n");
  // The padding after the identifier is not compared, but changing it makes the checksum wrong.
  EXPECT_EQ(damaged(1 + 35, 1 << 24), CallStatus(GXV_OUT_OF_RANGE));
  EXPECT_EQ(damaged(1 + 0x34 / 4, 1), CallStatus(GXV_INVALID));  // wrong size of the data
  EXPECT_EQ(damaged(1, 4), CallStatus(GXV_INVALID));             // version 7, which does not exist
  frame();
  EXPECT_EQ(reg(0x90140), before);
  EXPECT_EQ(burn_in.send_compensation(words), CallStatus());
  frame();
  EXPECT_NE(reg(0x90140), before);
  EXPECT_EQ(reg(0x9010C), headroom);
  EXPECT_EQ(burn_in.read_compensation().words, words);
}

TEST_F(BurnInBlockTest, UsesTheBrightnessAtTheTimeOfThePicture) {
  constexpr u32 kHighest = kWidth - 1 + 3 * (kHeight - 1), kUrgent = 20;
  // The worker adds the picture's wear to the sums. With this priority, the test changes the brightness before the
  // worker runs.
  _ksq_thread_set_base_priority(nullptr, kUrgent);
  EXPECT_EQ(pipe.properties.set(RuntimeProperty::enableSBIM, true), GXV_OK);
  frame();
  show();
  sleep_for(100'000'000);
  block.set_level(40 << 16);
  _ksq_thread_set_base_priority(nullptr, kTestThreadPriority);
  settle();
  BicExposure::SbimRecord sum{};
  EXPECT_EQ(burn_in.report(bic_protocol::kSbim, sum), CallStatus());
  EXPECT_NEAR(sum.highest[0], 100 * kHighest * kUnit / 2, 1);  // these sums contain half of the wear
}

TEST_F(BurnInBlockTest, RefusesUnsupportedRequests) {
  burn_in.send_history({});
  bic_protocol::Chunk chunk{};
  EXPECT_EQ(burn_in.report(bic_protocol::kHistory, chunk, {bic_protocol::kMigrationFlag, 1, 1, 0}),
            CallStatus(GXV_UNSUPPORTED));
  EXPECT_EQ(burn_in.read_history().code, CallStatus());
  EXPECT_FALSE(block.set_processor(nullptr));
  EXPECT_EQ(burn_in.send_compensation({}), CallStatus(GXV_NOT_READY));
}

// The checksum is correct, because the host has calculated it for the damaged data.
TEST_F(BurnInBlockTest, RejectsInvalidMapsWithACorrectChecksum) {
  burn_in.send_history({});
  show_for(120);
  make_tables();
  const auto words = burn_in.read_compensation().words;
  const struct {
    std::size_t word;
    u32 value;
  } cases[] = {{1 + 34 + 2 + 1, 0x0FFF'FF00},  // the position of a run of samples, outside the data
               {1 + 0x6C / 4, 0x7FF8'0000},    // a gain that is not a number
               {1 + 0x6C / 4, 0xBFF0'0000}};   // a negative gain
  for (const auto& [word, value] : cases) {
    auto other = words;
    other[word] = value;
    u32 sum = 0;
    for (std::size_t i = 0; i + 1 < other.size(); ++i) sum = bic_protocol::checksum(sum, other[i]);
    other.back() = sum;
    EXPECT_EQ(burn_in.send_compensation(other), CallStatus(GXV_INVALID)) << word;
  }
}

TEST_F(BurnInBlockTest, UsesTheBootLoadersCompensation) {
  burn_in.send_history({});
  show_for(120);
  make_tables();
  auto image = burn_in.read_compensation().words;
  image.insert(image.begin(), static_cast<u32>(image.size()));
  const u32 before = reg(0x90140);
  const auto deploy = [&](std::size_t word, u32 change) {
    auto other = image;
    other[word] ^= change;
    block.deploy_bic(other);
    frame();
    return reg(0x90140) != before;
  };
  EXPECT_FALSE(deploy(image.size() - 1, 1));  // wrong checksum
  EXPECT_FALSE(deploy(0, 0x1000'0000));       // wrong length
  EXPECT_FALSE(deploy(1, 1));                 // wrong magic number
  EXPECT_FALSE(deploy(2, 1));                 // damaged header
  EXPECT_EQ(native_syslog.back(), "CRC mismatch for dBIC");
  block.deploy_bic({});
  EXPECT_TRUE(deploy(0, 0));
}

TEST_F(BurnInBlockTest, SendsCompensationAtALowerResolutionOnRequest) {
  burn_in.send_history({});
  show_for(120);
  make_tables();
  const auto fine = burn_in.read_compensation().words;
  const auto [code, coarse] = burn_in.read_compensation(2);
  ASSERT_EQ(code, CallStatus());
  EXPECT_LT(coarse.size(), fine.size());
  bic_protocol::CompensationHeader header;
  std::memcpy(&header, &coarse[1], sizeof header);
  EXPECT_EQ(header.samples[0].across, 71);
  EXPECT_EQ(burn_in.read_compensation(3).code, CallStatus(GXV_INVALID));
  EXPECT_EQ(burn_in.read_compensation().words,
            fine);  // the transfer of coarse maps has not changed the fine ones
}

// Other requests must not end the transfer whose answer is being calculated.
TEST_F(BurnInBlockTest, IsBusyWhileItPreparesAnAnswer) {
  constexpr u32 kUrgent = 20;  // makes the test run before the threads that calculate the answer
  burn_in.send_history({});
  show_for(120);
  make_tables();
  bic_protocol::Chunk chunk{};
  const std::span<u8> record(reinterpret_cast<u8*>(&chunk), sizeof chunk);
  const auto read_first_chunk = [&] {
    return pipe.block_data.get_block_data(bic_protocol::kCompensation,
                                          std::array<u64, 4>{0, 2, 2, chunk.transfer}, record);
  };
  _ksq_thread_set_base_priority(nullptr, kUrgent);
  EXPECT_EQ(read_first_chunk(), GXV_OK);
  EXPECT_TRUE(chunk.retry);
  EXPECT_EQ(read_first_chunk(), GXV_BUSY);
  EXPECT_EQ(pipe.block_data.set_block_data(bic_protocol::kCompensation, std::array<u64, 1>{1}, record),
            GXV_BUSY);
  EXPECT_EQ(pipe.block_data.set_block_data(bic_protocol::kHistory, std::array<u64, 3>{1, 1, 1}, record),
            GXV_TOO_LATE);
  _ksq_thread_set_base_priority(nullptr, kTestThreadPriority);
  settle();
  EXPECT_EQ(read_first_chunk(), GXV_OK);
  EXPECT_FALSE(chunk.retry);
  EXPECT_GT(chunk.total, 0u);
}

TEST_F(BurnInBlockTest, ContinuesAfterAnIncompleteTransfer) {
  burn_in.send_history({});
  show_for(120);
  make_tables();
  bic_protocol::Chunk chunk{};
  const auto begin = [&] { return burn_in.report(bic_protocol::kCompensation, chunk, {0, 1, 1, 0}); };
  EXPECT_EQ(begin(), CallStatus());
  const auto key = chunk.key;
  EXPECT_EQ(begin(), CallStatus(GXV_TOO_LATE));  // the first transfer is still active
  show_for(10);
  bic_protocol::StatusReport status;
  EXPECT_EQ(burn_in.report(bic_protocol::kStatus, status), CallStatus());
  EXPECT_LT(status.frames, 30u);  // the earlier frames have already been added to the history
  EXPECT_EQ(begin(), CallStatus());
  EXPECT_NE(chunk.key, key);
  EXPECT_EQ(burn_in.report(bic_protocol::kCompensation, chunk, {5, 1, 1, chunk.transfer}),
            CallStatus(GXV_INVALID));
  EXPECT_EQ(burn_in.read_compensation().code, CallStatus());
}

// The wearer may lower the arm during a transfer, which switches the display off.
TEST_F(BurnInBlockTest, HostCanRepeatATransferAfterPowerOff) {
  const std::vector<u32> history(3 * kSamples);
  bic_protocol::Chunk chunk{.total = static_cast<u32>(history.size())};
  const std::span<u8> record(reinterpret_cast<u8*>(&chunk), sizeof chunk);
  const auto send = [&](u64 index) {
    return pipe.block_data.set_block_data(bic_protocol::kHistory, std::array<u64, 3>{index, 1, 1}, record);
  };
  EXPECT_EQ(send(0), GXV_OK);
  block.will_power_off();
  EXPECT_EQ(send(1), GXV_UNSUPPORTED);
  block.did_power_on();
  EXPECT_EQ(burn_in.send_history(history), CallStatus());
}

// An update of the maps waits until an abandoned transfer has timed out, and starts with the host's next request.
TEST_F(BurnInBlockTest, RefusesTransfersWhileADelayedUpdateRuns) {
  constexpr u32 kUrgent = 20;  // makes the test run before the thread that updates the maps
  burn_in.send_history({});
  show_for(120);
  make_tables();
  request->swap.swap_id = 1;
  bic_protocol::Chunk chunk{};
  BimRecord wear;
  const auto ask = [&](u32 type, auto& record, std::vector<u64> parameters = {}) {
    return pipe.block_data.get_block_data(type, parameters, {reinterpret_cast<u8*>(&record), sizeof record});
  };
  for (const bool wants_history : {false, true}) {
    EXPECT_EQ(ask(bic_protocol::kCompensation, chunk, {0, 1, 1, 0}), GXV_OK);
    EXPECT_EQ(block.request_update(), GXV_OK);
    sleep_for(61'000'000);
    _ksq_thread_set_base_priority(nullptr, kUrgent);
    EXPECT_EQ(
        wants_history ? ask(bic_protocol::kHistory, chunk, {0, 1, 1, 0}) : ask(bic_protocol::kBim, wear),
        GXV_BUSY);
    EXPECT_EQ(block.state(), Block::kBicCompute);
    _ksq_thread_set_base_priority(nullptr, kTestThreadPriority);
    settle();
    frame();  // releases the previous maps
  }
}

TEST_F(BurnInBlockTest, ReportsItsStateAndTheWear) {
  burn_in.send_history({});
  show_for(120, 10);
  bic_protocol::StatusReport status;
  EXPECT_EQ(burn_in.report(bic_protocol::kStatus, status), CallStatus());
  EXPECT_EQ(status.state, u32{Block::kRunning});
  EXPECT_EQ(status.frames, 10u);
  show_for(120, 20);
  BimRecord wear;
  EXPECT_EQ(burn_in.report(bic_protocol::kBim, wear), CallStatus());
  EXPECT_EQ(wear.statistics.lowest[0], 0u);
  EXPECT_GT(wear.statistics.highest[2], wear.statistics.highest[0]);
  bic_protocol::PanelIdReport id;
  EXPECT_EQ(burn_in.report(bic_protocol::kPanelId, id), CallStatus());
  EXPECT_EQ(id.length, 8u);
  EXPECT_STREQ(reinterpret_cast<const char*>(id.id.data()), "glass");
}

TEST_F(BurnInBlockTest, ReportsWearSinceThePreviousReportIfEnabled) {
  burn_in.send_history({});
  BicExposure::SbimRecord sum;
  EXPECT_EQ(burn_in.report(bic_protocol::kSbim, sum), CallStatus(GXV_TOO_LATE));
  EXPECT_EQ(pipe.properties.set(RuntimeProperty::enableSBIM, true), GXV_OK);
  show_for(10, 4);
  EXPECT_EQ(burn_in.report(bic_protocol::kSbim, sum), CallStatus());
  // The sums for the host contain half of the wear, so that they overflow later. The lower right corner has the highest
  // wear.
  EXPECT_NEAR(sum.highest[0], 4 * 5 * 226 * kUnit, 2);
  EXPECT_EQ(burn_in.report(bic_protocol::kSbim, sum), CallStatus());
  EXPECT_EQ(sum.highest[0], 0u);
}

// Runs the operations in `steps` in random order. Afterwards, an update and a transfer must still succeed.
TEST_F(BurnInBlockTest, CanUpdateTheHistoryAfterRandomOperations) {
  std::mt19937 random{5};
  bool is_on = true;
  bic_protocol::Chunk chunk{};
  BimRecord wear;
  const auto ask = [&](u32 type, auto& record, std::vector<u64> parameters = {}) {
    ignore_status(
        pipe.block_data.get_block_data(type, parameters, {reinterpret_cast<u8*>(&record), sizeof record}));
  };
  const std::function<void()> steps[] = {
      [&] { frame(random() % 8 == 0); },
      [&] { sleep_for(random() % 130 * 1'000'000); },
      [&] { ignore_status(block.request_update()); },
      [&] {
        ask(bic_protocol::kCompensation, chunk,
            {random() % 3, 1u << random() % 2, 1, random() % 2 * chunk.transfer});
      },
      [&] {
        ask(bic_protocol::kHistory, chunk, {random() % 3, 1, 1, random() % 2 * chunk.transfer});
      },
      [&] {
        ignore_status(pipe.block_data.set_block_data(bic_protocol::kCompensation,
                                                     std::array{u64{random() % 2}},
                                                     {reinterpret_cast<u8*>(&chunk), sizeof chunk}));
      },
      [&] { ask(bic_protocol::kBim, wear); },
      [&] { block.set_level(random() % (1000 << 16)); },
      [&] { ignore_status(pipe.properties.set(RuntimeProperty::enableSBIM, random() % 2)); },
      [&] { KSQ_thread_yield(); },
      [&] {
        if (is_on) block.did_stop(), block.will_power_off();
        if (!is_on) block.did_power_on();
        is_on = !is_on;
      },
  };
  burn_in.send_history({});
  for (int round = 0; round < 50; ++round) {
    for (int i = 0; i < 100; ++i) {
      ++request->swap.swap_id;
      steps[random() % std::size(steps)]();
    }
    if (!std::exchange(is_on, true)) block.did_power_on();
    settle();
    sleep_for(61'000'000);
    for (int i = 0; i < 3; ++i) {
      ++request->swap.swap_id;
      frame();
      settle();
    }
    ASSERT_EQ(burn_in.read_history().code, CallStatus());
    const u32 before = reg(0x90140);
    ASSERT_EQ(block.request_update(), GXV_OK);
    settle();
    ++request->swap.swap_id;
    frame();
    ASSERT_NE(reg(0x90140), before) << round;
    ASSERT_EQ(reg(kControl) & 3, 3u);
    ASSERT_EQ(burn_in.read_compensation().code, CallStatus());
  }
}
}  // namespace
