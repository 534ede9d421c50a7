#include "display/compensation/temperature_feed.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "display/native/pipe.h"

namespace {
using GXV::RuntimeProperty;
constexpr s32 kDegree = 1 << 16;

struct Thermometer final : PanelThermometer {
  std::optional<float> read() override { return degrees; }
  bool read_grid(TempComp2DRecord& record) override {
    for (auto& row : record.temperatures) std::ranges::fill(row, static_cast<s32>(warmest * kDegree));
    return true;
  }
  void acknowledge_grid() override { ++grids; }

  std::optional<float> degrees = 20;
  float warmest = 30;
  int grids = 0;
};

struct TemperatureFeedTest : testing::Test {
  TemperatureFeedTest() {
    pipe.width = 396;
    pipe.height = 484;
  }
  s32 average() const { return whole.average_temperature() / kDegree; }
  s32 warmest() const { return parts.cell_temperature(9, 9) / kDegree; }

  NativePipe pipe;
  GXV::MatrixHandler matrix{0};
  Thermometer thermometer;
  TemperatureCompensator1D whole{pipe, matrix};
  TemperatureCompensator2D parts{pipe, matrix};
  TemperatureFeed feed{pipe, thermometer, whole, parts};
};

TEST_F(TemperatureFeedTest, SendsTheMeasuredTemperatures) {
  constexpr struct {
    TemperatureFeed::Mode mode;
    s32 average;
    int grids;
  } kModes[] = {{TemperatureFeed::kWholePanel, 20, 0},
                {TemperatureFeed::kPanelParts, 0, 2},
                {TemperatureFeed::kWholePanelAndParts, 20, 2}};
  for (const auto& [mode, average, grids] : kModes) {
    Thermometer own;
    TemperatureCompensator1D whole{pipe, matrix};
    TemperatureCompensator2D parts{pipe, matrix};
    NativePipe pipe_of_its_own;
    TemperatureFeed feed(pipe_of_its_own, own, whole, parts);
    feed.start(mode);
    for (int i = 0; i < 12; ++i) feed.step();
    EXPECT_EQ(whole.average_temperature() / kDegree, average) << mode;
    EXPECT_EQ(own.grids, grids) << mode;
    EXPECT_EQ(parts.is_active(), grids > 0) << mode;
  }
}

TEST_F(TemperatureFeedTest, IgnoresSmallChanges) {
  constexpr s32 kWarmer = 10;  // difference between the warmest part and the average
  feed.start(TemperatureFeed::kWholePanelAndParts);
  constexpr struct {
    float degrees;
    s32 sent;
  } kReadings[] = {{20, 20}, {20.4f, 20}, {21, 21}, {20.6f, 21}, {-5, -5}};
  for (const auto& [degrees, sent] : kReadings) {
    thermometer.degrees = degrees;
    thermometer.warmest = degrees + kWarmer;
    for (int i = 0; i < 6; ++i) feed.step();
    EXPECT_EQ(average(), sent) << degrees;
    EXPECT_EQ(warmest(), sent + kWarmer) << degrees;
  }
  thermometer.degrees.reset();
  feed.step();
  EXPECT_EQ(average(), -5);
  EXPECT_EQ(feed.send_temperature(), GXV_ERROR);
}

TEST_F(TemperatureFeedTest, HostCanDisableCompensationOrSelectADefaultTemperature) {
  feed.start(TemperatureFeed::kWholePanelAndParts);
  EXPECT_EQ(pipe.properties.set(RuntimeProperty::disableTempComp, true), GXV_OK);
  for (int i = 0; i < 6; ++i) feed.step();
  EXPECT_FALSE(whole.is_active() || parts.is_active());
  EXPECT_EQ(pipe.properties.set(RuntimeProperty::disableTempComp, false), GXV_OK);
  EXPECT_EQ(pipe.properties.set(RuntimeProperty::enableDefaultTemperatureCorrection, true), GXV_OK);
  thermometer.warmest = 44;
  for (int i = 0; i < 6; ++i) feed.step();
  EXPECT_EQ(average(), 30);
  EXPECT_EQ(warmest(), 30);
}
}  // namespace
