#include "hub/motion/fall/recorder.h"

#include <gtest/gtest.h>

#include "hub/motion/fall/native/host.h"
#include "hub/motion/fall/statistics.h"

namespace {
struct ImpactRecorder : testing::Test {
  void simulate(u32 batches) {
    for (u32 i = 0; i < batches; ++i) {
      recorder.add_fast_samples(samples, times);
      for (u32 k = 0; k < HighRateRecording::kSampleCount; ++k)
        samples.push({static_cast<float>(count++), 0, 0});
      times.push(host.time += 20'000);
    }
  }

  RecordingFallHost host;
  FallRecorder recorder{host};
  FallRecorder::FastSamples samples;
  FallRecorder::BatchTimes times;
  u32 count = 0;
};

TEST_F(ImpactRecorder, RecordsOnlyAFifthOfASecondOfWeakImpacts) {
  simulate(20);
  recorder.start();
  simulate(20);
  EXPECT_EQ(host.reports.size(), 11u);
  const auto recorded = host.all<HighRateRecording>();
  ASSERT_EQ(recorded.size(), 10u);
  EXPECT_EQ(recorded[0].samples[0].x, 160);
  EXPECT_EQ(recorded[9].samples[15].x, 319);
  EXPECT_EQ(recorded[0].interval, 20'000u);
  EXPECT_FALSE(recorder.is_running());
}

TEST_F(ImpactRecorder, RecordsAllSensorsForStrongImpacts) {
  const auto measure = [&](u32 samples) {
    for (u32 i = 0; i < samples; ++i) {
      host.time += 10'000;
      recorder.add(AccelerometerSample{{0, 0, -1}, host.time});
      recorder.add(QVRQuaternion{0, 0, 0, 1}, host.time);
      recorder.add(GyroscopeSample{{}, 0, host.time});
      if (i % 10 == 0) recorder.add(PressureSample{101'325, 25, host.time});
    }
  };
  measure(3'000);
  EXPECT_TRUE(host.reports.empty());
  recorder.start_full_recording(500, 500, true);
  EXPECT_TRUE(recorder.is_running());
  measure(1'000);
  EXPECT_EQ(host.all<AttitudeRecording>().size(), 560u);
  EXPECT_EQ(host.all<RotationRecording>().size(), 1'000u);
  const auto pressures = host.all<PressureRecording>();
  EXPECT_EQ(pressures.size(), 300u) << "those of the last 20 seconds, too";
  EXPECT_EQ(pressures[0].time, 9'910'000u);
  measure(5'500);
  EXPECT_GT(host.all<RecordingReport>().size(), 5u);
  simulate(1);
  EXPECT_FALSE(recorder.is_running());
  EXPECT_EQ(std::to_integer<u8>(host.reports.back()[0]), ShortReport::kRecordingEnds);
}

TEST_F(ImpactRecorder, EndsARecordingWhenFallDetectionIsSwitchedOff) {
  recorder.start_full_recording(500, 500, true);
  recorder.stop();
  EXPECT_FALSE(recorder.is_running());
  EXPECT_EQ(std::to_integer<u8>(host.reports.back()[0]), ShortReport::kRecordingEnds);
}

TEST(FallStatistics, AreSentWhenComplete) {
  RecordingFallHost host;
  FallStatistics statistics(host);
  FallImpactRecord impact;
  impact.impactTimestamp = 1;
  for (AxisRange& range : impact.fast) range = {-20, 3};
  impact.peakJerk = 5'500;
  for (u32 i = 0; i < 100; ++i) statistics.add(impact, true);
  EXPECT_EQ(host.all<ImpactCodeCounts>().size(), 2u);
  EXPECT_EQ(host.all<ImpactCodeCounts>()[0].codes[7], 21 * (1 + 32 + 32 * 32));
  ASSERT_EQ(host.all<PeakHistogram>().size(), 1u);
  EXPECT_EQ(host.all<PeakHistogram>()[0].bins[3], 100) << "34.6 g";
  EXPECT_EQ(host.all<JerkHistogram>().at(0).bins[4], 100);
  EXPECT_EQ(host.all<JerkHistogram>().at(0).id, 2);

  impact.impactTimestamp += 3'600'000'001;
  statistics.add(impact, false);
  EXPECT_EQ(host.all<PeakHistogram>().size(), 3u);
  EXPECT_EQ(host.all<PeakHistogram>()[2].count, 1);
}
}  // namespace
