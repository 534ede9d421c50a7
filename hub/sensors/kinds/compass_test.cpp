#include "hub/sensors/kinds/compass.h"

#include "hub/framework/services/table.h"
#include "hub/native/sensors.h"

namespace {
constexpr s32 kOne = 1 << 16;

class FakeCompass final : public FakeChip<Compass> {
 public:
  constexpr FakeCompass() : FakeChip(controller_) {}

  IoStatus start(RunLoop& run_loop) override { return resetOrientation(), FakeChip::start(run_loop); }
  void measure(u64 time) override { processSample(time, 0, counts); }

  Axes counts{};

 private:
  ControllerWithClientStorage<ControllerWithDefaultMode, 8> controller_{*this};
};
constinit FakeCompass compass;

template <typename T>
IoStatus set(u32 key, const T& value) {
  return set_property(compass.record, key, value, compass.endpoint);
}

Axes measure(const Axes& counts) {
  compass.counts = counts;
  native_reports.clear();
  native_run_for(20'000);
  const auto sample = native_reports.back().as<HMX_motion_sample>();
  return {sample.x, sample.y, sample.z};
}

TEST(Compass, CorrectsTheWatchsOwnMagneticInfluence) {
  native_start_services();
  EXPECT_EQ(set(kReportInterval, 10'000), IoStatus::ok);
  EXPECT_EQ(compass.configured.mode, 2u);
  EXPECT_EQ(measure({100, 200, 300}), (Axes{100, 200, 300}));

  EXPECT_EQ(set(kHardIron, Axes{100, 100, 0}), IoStatus::ok);
  EXPECT_EQ(measure({100, 200, 300}), (Axes{0, 100, 300}));
  EXPECT_EQ(set(kHardIron, 1), IoStatus::bad_argument);

  struct {
    u32 form;
    Matrix3 matrix{{{kOne, kOne / 2, 0}, {0, kOne, 0}, {0, 0, -kOne}}};
  } soft_iron{2};
  EXPECT_EQ(set(kSoftIron, soft_iron), IoStatus::ok);
  EXPECT_EQ(measure({100, 200, 300}), (Axes{50, 100, -300}));
  soft_iron.form = 1;
  EXPECT_EQ(set(kSoftIron, soft_iron), IoStatus::ok);
  EXPECT_EQ(measure({110, 200, 300}), (Axes{10, 105, -300}));
  EXPECT_EQ(set(kRawOutput, 1), IoStatus::ok);
  EXPECT_EQ(measure({110, 200, 300}), (Axes{10, 100, 300}));
  EXPECT_EQ(set(kRawOutput, 0), IoStatus::ok);
  EXPECT_EQ(set(kReportInterval, 0), IoStatus::ok);
}

TEST(Compass, AcceptsAnOrientationMatrixOf8BitIntegers) {
  native_start_services();
  const std::array<s8, 16> request{0, 0, 0, 0, 0, -1, 0, 99, 1, 0, 0, 99, 0, 0, 1, 99};
  EXPECT_EQ(set(kCompactCalibrationMatrix, request), IoStatus::ok);
  using Small = std::array<s8, 9>;
  EXPECT_EQ(get_property<Small>(compass.record, kCompactCalibrationMatrix),
            (Small{0, -1, 0, 1, 0, 0, 0, 0, 1}));
  EXPECT_EQ(set(kCompactCalibrationMatrix, std::array<s8, 12>{}), IoStatus::bad_argument);
}
}  // namespace
SERVICE(hscdtd602a_compass, compass);
