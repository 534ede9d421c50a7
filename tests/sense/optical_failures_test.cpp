// needs: images/sensefw_wx72 images/sensefw_wx74
// Lets an optical front end fail, and changes the skin under it, while the host requests measurements.
#include <algorithm>

#include "host/sense/heart_rate.h"
#include "tests/sense/optical.h"

namespace {
using Bytes = host::SensingHost::Bytes;
constexpr u8 kFastGainControl = 5, kBeats = 6, kBandPass = 7;

struct Generation {
  const char* image;
  u8 error_log;                                       // number of the report with the error log
  u8 restarts, wrong_answers, silences, saturations;  // indices of the counters of these errors in the log
};
void PrintTo(const Generation& generation, std::ostream* out) { *out << generation.image; }

struct OpticalSensing : testing::TestWithParam<Generation>, OpticalWatch {
  OpticalSensing() : OpticalWatch(GetParam().image) {
    start();
    request_all_frames();
  }
};
INSTANTIATE_TEST_SUITE_P(, OpticalSensing,
                         testing::Values(Generation{"sensefw_wx72", 0x6C, 13, 11, 9, 1},
                                         Generation{"sensefw_wx74", 0x4D, 16, 13, 11, 0}),
                         [](const auto& info) { return std::string(info.param.image); });

// The chip fails in several ways while an algorithm runs; each time, the firmware restarts it and resumes measuring.
TEST_P(OpticalSensing, ResumesAfterTheChipHasFailed) {
  soc::FrontEndChip& chip = *machine.optical_front_end;
  const auto& [image, error_log, restarts, wrong_answers, silences, saturations] = GetParam();
  const struct {
    u8 error;
    std::function<void()> fail;
  } kFailures[] = {{restarts,
                    [&] {
                      chip.set_power(false);
                      chip.set_power(true);
                    }},
                   {wrong_answers, [&] { chip.wrong_answers = 1; }},
                   {silences, [&] { chip.is_silent = true; }},
                   {saturations, [&] { machine.skin.daylight = 1000; }}};
  choose(kFastGainControl);
  run_for(soc::kSecond);
  for (const auto& [error, fail] : kFailures) {
    SCOPED_TRACE(int{error});
    fail();
    run_for(2500 * soc::kMillisecond);
    chip.is_silent = false;
    machine.skin.daylight = soc::Skin().daylight;
    run_for(500 * soc::kMillisecond);
    EXPECT_GE(host::value_at<u32>(host.get(kOptical, error_log).data, sizeof(u32) * error), 1u);
    host.reports.clear();
    run_for(soc::kSecond);
    EXPECT_NEAR(static_cast<double>(frames().size()), 256, 5);
  }
}

// The frame's checksum is correct, but the frame is empty or contains other measurements than those requested.
TEST(OpticalFrames, FirmwareRestartsTheChipAfterAnInvalidFrame) {
  constexpr u8 kErrorLog = 0x6C, kResets = 24;
  OpticalWatch watch("sensefw_wx72");
  watch.start();
  watch.request_all_frames();
  watch.choose(kFastGainControl);
  watch.run_for(soc::kSecond);
  soc::FrontEndChip& chip = *watch.machine.optical_front_end;
  for (u32* const senseless : {&chip.empty_frames, &chip.misplaced_frames}) {
    const Bytes before = watch.host.get(kOptical, kErrorLog).data;
    *senseless = 1;
    watch.run_for(500 * soc::kMillisecond);
    EXPECT_EQ(watch.host.get(kOptical, kErrorLog).data.at(4 * kResets), before.at(4 * kResets) + 1);
    watch.host.reports.clear();
    watch.run_for(soc::kSecond);
    EXPECT_NEAR(static_cast<double>(watch.frames().size()), 256, 5);
  }
}

// Modes that the host requests while the chip restarts take effect afterwards.
TEST_P(OpticalSensing, RecoversFromModeRequestsDuringChipRestarts) {
  soc::FrontEndChip& chip = *machine.optical_front_end;
  for (u32 i = 0; i < 12; ++i) {
    chip.wrong_answers = 2;
    ignore(host.set(kTelurix, 0x00, {i % 2 ? kBandPass : kFastGainControl}).status);
    run_for((30 + 2 * i) * soc::kMillisecond);
    ignore(host.set(kFerrane, 0x00, {static_cast<u8>(i / 2 % 2)}).status);
    run_for((5 + i) * soc::kMillisecond);
  }
  run_for(500 * soc::kMillisecond);
  choose(kBeats);
  run_for(500 * soc::kMillisecond);
  EXPECT_EQ(mode(), kBeats);
  host.reports.clear();
  run_for(soc::kSecond);
  EXPECT_NEAR(static_cast<double>(frames().size()), 256, 5);
}

// The chip stops sending frames or, like a broken one, does not even signal its start. No frame then confirms the end of
// the measurement, nor of one that the host has requested meanwhile.
TEST_P(OpticalSensing, EndsMeasurementsWithoutFrames) {
  constexpr u32 kLedSupply = 45;
  constexpr soc::Time kMoment = 250 * soc::kMillisecond, kWatchdogTime = 2200 * soc::kMillisecond;
  soc::FrontEndChip& chip = *machine.optical_front_end;
  const auto signal = chip.frame_is_ready;
  for (const bool is_broken : {false, true}) {
    SCOPED_TRACE(is_broken);
    choose(kBeats);
    run_for(kMoment);
    EXPECT_TRUE(chip.is_measuring());
    chip.is_silent = true;
    if (is_broken) chip.frame_is_ready = [](bool) {};
    choose(kFastGainControl);
    run_for(kWatchdogTime);
    choose(0);
    run_for(kWatchdogTime);
    EXPECT_EQ(mode(), 0);
    EXPECT_FALSE(chip.is_measuring());
    EXPECT_FALSE(machine.pins.level(kLedSupply));
    // The first generation accepts a measurement and begins it when the chip works again.
    if (is_broken && GetParam().image == std::string("sensefw_wx74"))
      EXPECT_EQ(host.set(kTelurix, 0x00, {kBeats}).status, IoStatus::not_ready);

    chip.is_silent = false;
    chip.frame_is_ready = signal;
    run_for(kWatchdogTime);
    EXPECT_FALSE(chip.is_measuring());
    choose(kFastGainControl);
    run_for(kMoment);
    host.reports.clear();
    run_for(kMoment);
    EXPECT_NEAR(static_cast<double>(frames().size()), 64, 2);
    choose(0);
    run_for(kMoment);
  }
}

// While nobody wears the watch, no light is reflected, so gain control may choose unsuitable settings. It must adjust
// them again once the watch is worn.
TEST_P(OpticalSensing, DetectsThePulseAfterTheWatchIsPutOn) {
  u32 beats = 0;
  host.on_report = [&](const host::SensingReport& report) { beats += host::heart_beat(report).has_value(); };
  machine.skin.reflectance = 0;
  choose(kBeats);
  run_for(3 * soc::kSecond);
  EXPECT_EQ(beats, 0u);
  machine.skin = {};
  run_for(5 * soc::kSecond);
  beats = 0;
  run_for(4 * soc::kSecond);
  EXPECT_NEAR(beats, 4, 1);
}

// While the host sleeps, only the frames that no longer fit into the buffer are lost.
TEST_P(OpticalSensing, LosesFramesOnlyWhenTheBufferIsFull) {
  choose(kFastGainControl);
  run_for(soc::kSecond);
  const struct {
    soc::Time sleep;
    u32 gaps;
  } kSleeps[] = {{20 * soc::kMillisecond, 0}, {3 * soc::kSecond, 1}};
  for (const auto& [sleep, gaps] : kSleeps) {
    SCOPED_TRACE(sleep);
    host.reports.clear();
    host.sleep_for(sleep);
    run_for(sleep + soc::kSecond);
    const auto all = frames();
    EXPECT_GT(all.size(), 256u);
    u32 found = 0;
    for (std::size_t i = 1; i < all.size(); ++i) found += all[i].head.number != all[i - 1].head.number + 1;
    EXPECT_EQ(found, gaps);
  }
}

// If the skin becomes darker, for example because the watch has slipped, gain control compensates for this within 40
// seconds.
TEST(GainControl, TunesAgainWhenTheSkinChanges) {
  constexpr u8 kTunedAgain = 0x49, kDiagnostics = 0x60, kRecord = 0x90, kSteps = 32, kJudgements = 36;
  OpticalWatch watch("sensefw_wx74");
  watch.machine.skin.reflectance = 0.9;
  watch.start();
  EXPECT_EQ(watch.host.set(kTelurix, kDiagnostics, {1, 0, 0, 0, 0, 0, 0, 0, 1}).status, IoStatus::ok);
  watch.choose(kFastGainControl);
  watch.run_for(3 * soc::kSecond);
  for (const u8 type : {kSteps, kJudgements})
    EXPECT_TRUE(std::ranges::any_of(watch.host.reports, [=](const host::SensingReport& report) {
      return report.interface == kTelurix && report.bytes[0] == kRecord && report.bytes[1] == type;
    })) << int{type};
  EXPECT_EQ(watch.host.set(kTelurix, kDiagnostics, Bytes(9)).status, IoStatus::ok);
  const auto light = [&] {
    watch.request_all_frames();
    watch.run_for(100 * soc::kMillisecond);
    const OpticalSample sample = watch.frames().back().samples.back();
    EXPECT_EQ(watch.host.set(kOptical, 0x05, {0, 0, 0, 0}).status, IoStatus::ok);
    return sample.value - sample.second_value;
  };
  const s32 before = light();
  watch.machine.skin.reflectance = 0.3;
  watch.run_for(soc::kSecond);
  EXPECT_LT(light(), before / 2);
  watch.run_for(40 * soc::kSecond);
  EXPECT_GT(light(), before * 0.9);
  std::vector<Bytes> tuned_again;
  for (const host::SensingReport& report : watch.host.reports)
    if (report.interface == kOptical && report.bytes[0] == kTunedAgain) tuned_again.push_back(report.bytes);
  ASSERT_EQ(tuned_again.size(), 1u);
  constexpr std::size_t kBrighterLedChecks = 13, kTimes = 15;
  EXPECT_EQ(host::value_at<u16>(tuned_again[0], kBrighterLedChecks), 32)
      << "the number of checks that led to the adjustment";
  EXPECT_EQ(host::value_at<u16>(tuned_again[0], kTimes), 1);
}

// In this mode of the second generation, the side on which the watch is worn determines which of gain control's
// measurements the chip makes. The others never settle, so their records would never end.
TEST(GainControl, RecordsOnlyStepsOfMeasurementsInTheFrame) {
  constexpr u8 kSpots = 13, kDiagnostics = 0x60, kRecord = 0x90, kSteps = 32;
  for (const char* const image : {"sensefw_wx72", "sensefw_wx74"}) {
    SCOPED_TRACE(image);
    OpticalWatch watch(image);
    watch.start();
    EXPECT_EQ(watch.host.set(kTelurix, kDiagnostics, {1}).status, IoStatus::ok);
    const auto steps = [&](soc::Time time) {
      watch.host.reports.clear();
      watch.run_for(time);
      return std::ranges::count_if(watch.host.reports, [](const host::SensingReport& report) {
        return report.interface == kTelurix && report.bytes[0] == kRecord && report.bytes[1] == kSteps;
      });
    };
    watch.choose(kSpots);
    EXPECT_GT(steps(2 * soc::kSecond), 0);
    EXPECT_EQ(steps(soc::kSecond), 0) << "all measurements are settled";
  }
}
}  // namespace
