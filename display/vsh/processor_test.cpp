#include "display/vsh/processor.h"

#include <gtest/gtest.h>

#include "display/burnin/protocol.h"
#include "display/native/host.h"
#include "display/native/pipe.h"
#include "display/protocol/registry_calls.h"
#include "host/display/vsh_calibration.h"

namespace {
u64 now = 0;
std::map<std::string, std::vector<u8>> configuration;
bool is_calibration_from_host = false;
}  // namespace
u64 _ksq_timebase_now() { return ++now; }
bool gxv_get_boot_arg(const char*, void* vsh_mode, u32) {
  if (is_calibration_from_host) *static_cast<u32*>(vsh_mode) = 0;
  return is_calibration_from_host;
}
std::vector<u8> read_config_data(const char* key) { return configuration[key]; }

namespace {
using Processor = GXV::VSHProcessor;
constexpr u32 kNits = 100, kDegrees = 25, kExpected = ::host::expected_vsh_reading(kDegrees, kNits, 0);

TEST(VshCalibration, InterpolatesBetweenTheMeasurementsOfTheFactory) {
  const struct {
    GXV::VshOperatingPoint conditions;
    std::optional<s32> expected;
  } cases[] = {{{0, 100, 25, 1}, 700}, {{1, 150, 17.5f, 0.5f}, 825}, {{2, 1000, 50, 1}, 4800},
               {{0, 25, -20, 1}, 250}, {{0, 24.9f, 25, 1}, {}},      {{3, 100, 25, 1}, {}},
               {{0, 1001, 25, 1}, {}}, {{0, 400, 40, 1}, 1600}};
  for (const auto& [conditions, expected] : cases) {
    const auto found = expected_reading(::host::make_vsh_calibration(), conditions);
    EXPECT_NEAR(found.value_or(-10), expected.value_or(-10), 1) << conditions.brightness;
  }
  auto without_scale = ::host::make_vsh_calibration();
  for (auto& each : without_scale.scales) each[0] = 0;
  EXPECT_FALSE(expected_reading(without_scale, {0, 100, 25, 1}));
}

struct Vsh : testing::Test, GXV::VshDisplayServices {
  Vsh() {
    host.answer(driver_calls::has_memory_service, [] { return true; });
    host.answer(driver_calls::has_provider_service, [] { return false; });
    host.answer(driver_calls::write_text<'D421'>,
                [this](u32, const HostRegistryKey&, const HostRegistryKey& text) {
                  stored = text.data();
                  return u32{1};
                });
    host.answer(driver_calls::prepare_vsh_measurement, [this] { return preparation; });
    host.answer(driver_calls::measure_vsh, [this](u64 begin, u64 end, bool, bool, Out<u32> average) {
      EXPECT_LE(begin, end);
      *average.to = reading;
      return measurement;
    });
    configuration["wusk-t0-data"] = ::host::seal(::host::make_vsh_calibration());
    processor.did_boot(temperature);
    set_temperature(kDegrees);
    processor.on_brightness_change(kNits << 16);
  }
  void set_temperature(double degrees) { temperature.set_temperature(static_cast<s32>(degrees * 65536)); }
  GXVStatus enter(u32 phase, u64 value = 0) { return processor.set_phase_gated(phase, value); }
  void measure(const std::function<void()>& meanwhile = [] {}) {
    for (const u32 phase : {Processor::kPrepare, Processor::kStart, Processor::kMeasure})
      EXPECT_EQ(enter(phase), GXV_OK);
    EXPECT_TRUE(is_measurable);
    EXPECT_FALSE(white.use_ilk1());
    processor.set_average_picture_level(1);
    meanwhile();
    EXPECT_EQ(enter(Processor::kStop), GXV_OK);
    EXPECT_FALSE(is_measurable);
    EXPECT_TRUE(white.use_ilk1());
  }
  u8 newest() { return processor.get_vsh_record().history.back(); }

  bool is_panel_ready() const override { return is_ready; }
  bool has_panel_history() const override { return has_history; }
  void enable_vsh_measurement(bool on) override { is_measurable = on; }
  void set_vsh_value(u32 value) override { voltage = value; }

  struct Host : NativeHost {
    Host() {
      answer(driver_calls::property_changed, [](u32, u32) {});
    }
  } host;
  NativePipe pipe;
  GXV::MatrixHandler primary{0};
  TemperatureCompensator1D temperature{pipe, primary};
  bool is_noticed = false;
  GXV::WPMatrixHandler white{pipe, is_noticed};
  Processor processor{pipe, *this, white};
  CallStatus preparation, measurement;
  u32 reading = kExpected, voltage = 0;
  std::string stored;
  bool is_ready = true, has_history = false, is_measurable = false;
};

TEST_F(Vsh, LowersTheVoltageAfterTwelveEqualMeasurements) {
  reading = kExpected - 50;
  for (int i = 0; i < 11; ++i) measure();
  EXPECT_EQ(voltage, 120u);  // the voltage of a new panel
  measure();
  EXPECT_EQ(voltage, 119u);
  EXPECT_EQ(stored, "119");
  EXPECT_EQ(pipe.published["CurrentCode"], 119u);
  EXPECT_EQ(pipe.published["TimezeroDelta"], 0xFFu);
  reading = kExpected + 5;  // within the tolerance, so the voltage stays the same
  for (int i = 0; i < 13; ++i) measure();
  EXPECT_EQ(voltage, 119u);
}

TEST_F(Vsh, ResetsVoltagesAboveTheFactoryValueToThatValue) {
  reading = kExpected + 50;
  for (int i = 0; i < 12; ++i) measure();
  EXPECT_EQ(voltage, 121u);
  EXPECT_EQ(pipe.published["SaturatePositiveCount"], 1u);
  measure();
  EXPECT_EQ(voltage, 120u);
  EXPECT_EQ(pipe.published["SaturatePositiveCount"], 0u);
}

TEST_F(Vsh, IgnoresMeasurementsDuringWhichConditionsChange) {
  const struct {
    const char* name;
    std::function<void()> disturbance;
    bool counts;
  } cases[] = {{"a degree", [&] { set_temperature(26); }, true},
               {"more", [&] { set_temperature(27.01); }, false},
               {"brightness", [&] { processor.on_brightness_change(kNits << 16); }, false},
               {"no picture",
                [&] { processor.set_average_picture_level(std::numeric_limits<float>::quiet_NaN()); }, false},
               {"no reading", [&] { measurement = GXV_ERROR; }, false}};
  for (const auto& [name, disturbance, counts] : cases) {
    SCOPED_TRACE(name);
    reading = kExpected;
    processor.set_vsh_value(100);
    reading = kExpected / 2;
    measure(disturbance);
    EXPECT_EQ(newest(), counts ? 99 : 100);
    measurement = {};
  }
}

TEST_F(Vsh, AcceptsMeasurementPhasesOnlyInTheirOrder) {
  const struct {
    u32 phase;
    GXVStatus status;
  } steps[] = {{1, GXV_INVALID}, {5, GXV_INVALID}, {4, GXV_OK}, {0, GXV_OK}, {2, GXV_INVALID},
               {1, GXV_OK},      {0, GXV_INVALID}, {4, GXV_OK}, {4, GXV_OK}, {5, GXV_INVALID},
               {0, GXV_OK},      {1, GXV_OK},      {2, GXV_OK}, {3, GXV_OK}, {0, GXV_OK}};
  for (const auto& [phase, status] : steps) EXPECT_EQ(enter(phase), status) << phase;
  EXPECT_EQ(enter(Processor::kCancel), GXV_OK);
  preparation = GXV_BUSY;
  EXPECT_EQ(enter(Processor::kPrepare), GXV_OK);
  EXPECT_FALSE(is_measurable);
  EXPECT_EQ(enter(Processor::kStart), GXV_INVALID);
  is_ready = false;
  EXPECT_EQ(enter(Processor::kPrepare), GXV_UNSUPPORTED);
}

TEST_F(Vsh, NeedsThePanelsStoredHistoryBeforeMeasuring) {
  has_history = true;
  EXPECT_EQ(enter(Processor::kPrepare), GXV_NOT_READY);
  GXV::VshRecord record{.state = 3, .first = 110, .current = 90, .history = {}, .unused = 0};
  record.history.fill(90);
  processor.restore_vsh_record(record);
  reading = kExpected / 2;
  measure();
  EXPECT_EQ(newest(), 89);
  processor.restore_vsh_record(record);  // the record is ignored, because the processor has a newer value
  EXPECT_EQ(newest(), 89);
}

TEST_F(Vsh, RejectsDamagedCalibrations) {
  const auto good = ::host::seal(::host::make_vsh_calibration());
  const auto changed = [&](auto change) {
    auto calibration = ::host::make_vsh_calibration();
    change(calibration);
    return ::host::seal(calibration);
  };
  auto damaged = good;
  damaged[100] ^= 1;
  EXPECT_EQ(processor.check_vsh_data(good), GXV_OK);
  EXPECT_EQ(processor.check_vsh_data(damaged), GXV_ERROR);
  EXPECT_EQ(processor.check_vsh_data(std::span(good).first(3243)), GXV_UNSUPPORTED);
  EXPECT_EQ(processor.check_vsh_data(changed([](auto& each) { each.version = 3; })), GXV_UNSUPPORTED);
  EXPECT_EQ(processor.check_vsh_data(changed([](auto& each) { each.length = 3206; })), GXV_UNSUPPORTED);
  configuration["wusk-t0-data"] = damaged;
  EXPECT_EQ(processor.load_calibration(), GXV_UNSUPPORTED);
}

TEST_F(Vsh, AcceptsTheCalibrationFromTheHost) {
  const auto good = ::host::seal(::host::make_vsh_calibration());
  const auto send = [&](u64 chunk, u64 size, u32 words) {
    auto record = std::make_unique<bic_protocol::Chunk>();
    record->total = words;
    std::memcpy(record->words.data(), good.data(), good.size());
    return processor.set_vsh_data(*record, std::array{chunk, size});
  };
  const u32 size = static_cast<u32>(good.size()), words = size / 4;
  EXPECT_EQ(send(0, size, words), GXV_UNSUPPORTED);
  is_calibration_from_host = true;
  processor.did_boot(temperature);
  is_calibration_from_host = false;
  EXPECT_EQ(send(0, size, words), GXV_OK);
  EXPECT_EQ(send(0, size - 1, words), GXV_UNSUPPORTED);
  EXPECT_EQ(send(1, size, words), GXV_ERROR);
  EXPECT_EQ(send(0, size, 0), GXV_ERROR);
  EXPECT_EQ(send(0, 8000, 2000), GXV_INVALID);
}

TEST_F(Vsh, LimitsTheVoltageToTheRangeOfThePanel) {
  EXPECT_EQ(processor.get_vsh_record().state, 0);
  processor.send_vsh_value(200);
  EXPECT_EQ(voltage, 126u);
  processor.send_vsh_value(0);
  EXPECT_EQ(voltage, 1u);
  EXPECT_EQ(pipe.properties.set(GXV::RuntimeProperty::vshHistVal, 256), GXV_INVALID);
  EXPECT_EQ(pipe.properties.get(GXV::RuntimeProperty::vshHistVal), 0xFFFu);  // no voltage was requested yet
  EXPECT_EQ(voltage, 1u);
  EXPECT_EQ(pipe.properties.set(GXV::RuntimeProperty::vshHistVal, 90), GXV_OK);
  EXPECT_EQ(voltage, 90u);
}
}  // namespace
