// needs: images/dispfw
// Sets colour corrections as the host does, and compares the displayed pictures with the calculated ones.
#include <bit>

#include "display/blocks/colour/prc_records.h"
#include "display/colour/conversions.h"
#include "display/colour/primaries.h"
#include "display/colour/screen_space.h"
#include "display/protocol/registry_calls.h"
#include "host/display/panel_calibration.h"
#include "tests/display/colours.h"

namespace {
Colour through(const Matrix3& matrix, const Colour& colour) {
  Colour result{};
  for (u32 i = 0; i < 9; ++i) result[i / 3] += matrix[i] * colour[i % 3];
  return result;
}

TEST_F(Colours, MatrixIsAppliedToLinearSrgb) {
  EXPECT_LT(difference(unchanged), 0.01);
  // This matrix darkens the picture and mixes a little of each colour into another one.
  constexpr Matrix3 kTint{0.5, 0.25, 0, 0, 0.75, 0, 0.125, 0, 0.5};
  MatrixRecord record{};
  for (u32 i = 0; i < 9; ++i) record[3 + i] = static_cast<s64>(kTint[i] * 0x1p32);
  constexpr u32 kPictureMatrix = 10;
  const auto bytes = std::bit_cast<MatrixBytes>(record);
  EXPECT_EQ(driver.link.call(host_calls::set_matrix, kPictureMatrix, &bytes), CallStatus());
  MatrixRecord back{};
  EXPECT_EQ(driver.link.call(host_calls::get_matrix, kPictureMatrix, &back), CallStatus());
  EXPECT_EQ(back, record);

  const Matrix3 to_srgb = product(inverse(rgb_to_xyz_matrix(kRec709)), rgb_to_xyz_matrix(kDisplayP3));
  const Matrix3 all = product(inverse(to_srgb), product(kTint, to_srgb));
  const auto tinted = [&](const Colour& signal, u32, u32) {
    Colour light = through(all, each<decode>(signal));
    for (double& value : light) value = std::max(value, 0.0);
    return each<encode>(light);
  };
  // The tolerance is larger than in other tests, because the hardware's matrix coefficients have only 12 fractional
  // bits.
  EXPECT_LT(difference(tinted), 1.5);

  EXPECT_EQ(driver.link.call(host_calls::set_matrix, 7, &bytes), CallStatus(GXV_INVALID));
}

TEST_F(Colours, CanBeInvertedOrConvertedToGrey) {
  constexpr u32 kProperty = static_cast<u32>(GXV::RuntimeProperty::blendOutCSCMethod);
  EXPECT_EQ(driver.link.call(host_calls::set_uint32, kProperty, kInvertColours), CallStatus());
  EXPECT_LT(difference([](const Colour& signal, u32, u32) {
              return Colour{1 - signal[0], 1 - signal[1], 1 - signal[2]};
            }),
            1);
  EXPECT_EQ(driver.link.call(host_calls::set_uint32, kProperty, kLuma), CallStatus());
  EXPECT_LT(difference([](const Colour& signal, u32, u32) {
              const double luma = 0.299 * signal[0] + 0.587 * signal[1] + 0.114 * signal[2];
              return Colour{luma, luma, luma};
            }),
            1);
  EXPECT_EQ(driver.link.call(host_calls::set_uint32, kProperty, 0), CallStatus());
  EXPECT_LT(difference(unchanged), 0.01);
}

TEST_F(Colours, AreConvertedToTheGamutOfEachTelevision) {
  constexpr u32 kSignalConversion = static_cast<u32>(GXV::RuntimeProperty::blendOutCSCMethod);
  EXPECT_EQ(driver.link.call(host_calls::set_uint32, kSignalConversion, 28), CallStatus());
  const std::array white{0.3127f, 0.3290f};
  const std::array<float, 6> televisions[] = {{0.708f, 0.292f, 0.170f, 0.797f, 0.131f, 0.046f},
                                              {0.640f, 0.330f, 0.300f, 0.600f, 0.150f, 0.060f}};
  for (const auto& primaries : televisions) {
    EXPECT_EQ(driver.link.call(host_calls::set_p3_target_gamut, white, primaries), CallStatus());
    const auto& [rx, ry, gx, gy, bx, by] = primaries;
    const Matrix3 matrix =
        product(inverse(rgb_to_xyz_matrix({{white[0], white[1]}, {rx, ry}, {gx, gy}, {bx, by}})),
                rgb_to_xyz_matrix(kDisplayP3));
    EXPECT_LT(difference([&](const Colour& signal, u32, u32) { return through(matrix, signal); }), 1.5);
  }
}

// As long as the host answers that the panel's colour space is unknown, the colours are converted to sRGB.
TEST_F(Colours, AreNotConvertedOnceThePanelsColourSpaceIsKnown) {
  ScreenColourSpace space = kUnknownSpace;
  driver.link.answer(driver_calls::screen_space, [&] { return u32{space}; });
  driver.restart_display();
  EXPECT_GT(difference(unchanged), 10);
  space = kDisplayP3Space;
  EXPECT_LT(difference(unchanged), 0.01);
}

// Switching the display off drops the frame before which the firmware asks.
TEST_F(Colours, HostCanSwitchTheDisplayOffBeforeItReturnsTheColourSpace) {
  const auto restart = [&] {
    for (const bool on : {false, true}) driver.switch_power(on);
  };
  bool restarts = false;
  driver.link.answer(driver_calls::screen_space, [&] {
    if (std::exchange(restarts, false)) restart();
    return u32{kUnknownSpace};
  });
  driver.restart_display();
  for (u32 again = 0; again < 3; ++again) {
    restarts = true;
    EXPECT_FALSE(driver.wait(driver.show({}, 1)).is_shown);
    EXPECT_TRUE(driver.wait(driver.show({}, 2)).is_shown);
    restart();
  }
}

// The host switches the display off and shows another picture before it returns the colour space.
TEST_F(Colours, NoFrameBeginsOnceTheHostHasSwitchedTheDisplayOff) {
  bool switches_off = false;
  driver.link.answer(driver_calls::screen_space, [&] {
    if (std::exchange(switches_off, false)) {
      driver.switch_power(false);
      driver.show({}, 2);
    }
    return u32{kUnknownSpace};
  });
  driver.restart_display();
  switches_off = true;
  EXPECT_FALSE(driver.wait(driver.show({}, 1)).is_shown);
  machine.session.run_for(soc::kSecond / 2);
  EXPECT_FALSE(machine.session.syslog.has_line("is lost"));
}

// The correction of the white point makes white darker, so the panel is brighter meanwhile. When the correction ends,
// the firmware notifies the host before the next frame.
TEST_F(Colours, HostCanSwitchTheDisplayOffWhenTheWhitePointChanges) {
  constexpr u32 kMatrix = 9, kCorrection = 5;
  constexpr s64 kOne = s64{1} << 32;
  const auto half_red =
      std::bit_cast<CoefficientBytes>(MatrixCoefficients{kOne / 2, 0, 0, 0, kOne, 0, 0, 0, kOne});
  driver.link.call(host_calls::set_fixed_point, static_cast<u32>(GXV::RuntimeProperty::brightnessLevel),
                   100u << 16);
  EXPECT_EQ(driver.link.call(host_calls::set_coefficients, kMatrix, &half_red), CallStatus());
  EXPECT_TRUE(driver.wait(driver.show({}, 1)).is_shown);
  bool restarts = true;
  driver.link.answer(driver_calls::brightness_scale, [&](u32) {
    if (!std::exchange(restarts, false)) return;
    for (const bool on : {false, true}) driver.switch_power(on);
  });
  EXPECT_EQ(driver.link.call(host_calls::set_compensation_enable, kCorrection, 0), CallStatus());
  EXPECT_FALSE(driver.wait(driver.show({}, 2)).is_shown);
  EXPECT_TRUE(driver.wait(driver.show({}, 3)).is_shown);
}

TEST_F(Colours, EachPixelUsesTheResponseCurveSelectedForIt) {
  const auto record = std::make_unique<PrcCurves>();
  constexpr u32 kCurves = 2, kSettings = 3;
  EXPECT_EQ(driver.get_record(kCurves, *record, {1, 0, 1}), CallStatus());
  for (auto& curve : record->curves)
    for (u16& value : curve) value /= 2;
  EXPECT_EQ(driver.set_record(kCurves, *record, {1, 0, 1}), CallStatus());
  PrcSettings settings{.version = kPrcVersion, .parts = PrcSettings::kPolarityPattern};
  for (u32 i = 0; i < 64; ++i) settings.polarity_pattern[i][1] = i % 2;  // green in every other column
  EXPECT_EQ(driver.set_record(kSettings, settings), CallStatus());
  EXPECT_LT(difference([](const Colour& signal, u32 x, u32) {
              return Colour{signal[0], x % 2 ? signal[1] / 2 : signal[1], signal[2]};
            }),
            kRounding);
  EXPECT_EQ(driver.set_record(kSettings, *record), CallStatus(GXV_INVALID));
}

// The calibration data from the factory can arrive at any time, as a property of the platform expert.
TEST_F(Colours, AreCorrectedWithTheCalibrationOfTheFactory) {
  machine.sessions(34).connect();
  const auto publish = [&](std::string_view key, std::span<const u8> data) {
    EXPECT_EQ(machine.sessions(34)["pyxexpert-service"].set(key, std::as_bytes(data)), IoStatus::ok);
    machine.session.run_for(10 * soc::kMillisecond);
  };
  PanelResponseCurves curves;
  for (u32 channel = 0; channel < 3; ++channel)
    for (u32 i = 0; i < kPanelCurveEntryCount; ++i)
      curves[channel][i] = static_cast<u16>(64 * i - i * (256 - i) / (8u << channel));
  publish("gamma-calibration-lut", host::panel_calibration(curves));
  const auto corrected = [](const Colour& signal, u32, u32) {
    Colour result;
    for (u32 i = 0; i < 3; ++i)
      result[i] = signal[i] - signal[i] * (1 - signal[i]) * 256 * 256 / (8 << i) / 0x4000;
    return result;
  };
  EXPECT_LT(difference(corrected), kRounding);

  // Invalid data remove the correction, also from the picture that is already displayed.
  publish("gamma-calibration-lut", std::vector<u8>{0, 2, 0, 0, 1});
  machine.session.run_for(50 * soc::kMillisecond);
  EXPECT_EQ(machine.pipe.picture.at(0, 0) & 0xFF'FFFF, photo.pixel(0, 0) & 0xFF'FFFF);
  EXPECT_LT(difference(unchanged), 0.01);
}
}  // namespace
