#include "display/compensation/lateral_leakage.h"

#include <gtest/gtest.h>

#include <cstring>

#include "display/native/pipe.h"

namespace {
constexpr s32 kOne = 1 << 16;

// The host's memory that the configuration refers to
std::vector<u8> stream;

struct Stream {
  template <typename T>
  Stream& add(T value, u32 count = 1) {
    while (count--)
      for (u32 i = 0; i < sizeof value; ++i) bytes.push_back(static_cast<u8>(value >> 8 * i));
    return *this;
  }
  Stream& rational(s32 numerator, u32 denominator = 1) { return add(numerator).add(denominator); }
  std::vector<u8> bytes;
};

struct LateralLeakage : testing::Test {
  LateralLeakage() {
    pipe.block_data.with_buffer = [](u64, u32, const GXV::GXVBlockManager::BufferAction& action) {
      return action(stream);
    };
    handler.did_boot();
    record = {.version = 1,
              .temperatures = {10 * kOne, 40 * kOne},
              .levels = {10 * kOne, 20 * kOne, 30 * kOne},
              .reference_level = 20 * kOne,
              .temperature_count = 2,
              .level_count = 3,
              .stream = 0x1000,
              .stream_size = 1};
  }

  // Returns all parts of a configuration except the curves.
  static Stream tables() {
    Stream result;
    result.add(u32{'CLUT'}).add(u16{1});
    result.add(u16{1}).add(u16{7}).add(u16{2}).add(u32{5}, 2).add(u16{6}, 2);
    // Five entries with six values each. Brightness levels up to the reference level have an entry for each of the two
    // temperatures, higher levels have only one: two entries for 10 nits, two for 20 nits (the reference level), and
    // one for 30 nits.
    result.add(u16{9}, 6 * 5);
    return result.add(u16{1}).add(u16{3}, 289 * 17);
  }
  GXVStatus configure(const Stream& to) {
    stream = to.bytes;
    return pipe.block_data.set_block_data(35, {}, {reinterpret_cast<const u8*>(&record), sizeof record});
  }
  LeakageStatus status() {
    LeakageStatus status;
    EXPECT_EQ(pipe.block_data.get_block_data(36, {}, {reinterpret_cast<u8*>(&status), sizeof status}),
              GXV_OK);
    return status;
  }

  NativePipe pipe;
  LateralLeakageHandler handler{pipe};
  LeakageRecord record;
};

TEST_F(LateralLeakage, ReadsTablesAndCurves) {
  Stream whole = tables();
  Stream curve;
  curve.add(u8{1}).add(u8{1}).rational(3).rational(1, 2).rational(1, 4).add(u8{3});
  whole.add(u16{2}).add(static_cast<u16>(curve.bytes.size()));
  whole.bytes.insert(whole.bytes.end(), curve.bytes.begin(), curve.bytes.end());
  whole.add(u16{0});
  EXPECT_FALSE(status().is_configured);
  EXPECT_EQ(configure(whole), GXV_OK);
  const LeakageConfiguration& known = handler.configuration();
  EXPECT_EQ(known.reference, 2u);
  EXPECT_EQ(known.entries.size(), 5u);
  EXPECT_EQ(known.curve_sets[0].more_values, (std::vector<u16>{6, 6}));
  EXPECT_EQ(known.grids[0].back().last, 3);
  ASSERT_EQ(known.curves.size(), 2u);
  EXPECT_DOUBLE_EQ(evaluate_curve(known.curves[0], 0.125), 0.875);
  EXPECT_NEAR(evaluate_curve(known.curves[0], 1), 1, 1e-6);
  EXPECT_TRUE(status().is_configured);

  whole.bytes.pop_back();
  EXPECT_EQ(configure(whole), GXV_ERROR);
  EXPECT_FALSE(status().is_configured);
}

TEST_F(LateralLeakage, RejectsInvalidConfigurations) {
  const auto with_curve = [](const Stream& curve) {
    Stream whole = tables();
    whole.add(u16{1}).add(static_cast<u16>(curve.bytes.size()));
    whole.bytes.insert(whole.bytes.end(), curve.bytes.begin(), curve.bytes.end());
    return whole;
  };
  EXPECT_EQ(configure(with_curve(Stream().add(u8{3}))), GXV_OK);
  const Stream bad[] = {Stream().add(u8{3}).add(u32{0}),                // too little data for another piece
                        Stream().add(u8{1}).add(u8{4}).add(u64{1}, 5),  // the polynomial's order is above 3
                        Stream().add(u8{3}).rational(0).add(u8{4}),     // both pieces start at 0
                        Stream().add(u8{2}).rational(1)};  // too few parameters for this kind of piece
  for (const Stream& curve : bad) EXPECT_EQ(configure(with_curve(curve)), GXV_ERROR);
  record.reference_level = 25 * kOne;
  EXPECT_EQ(configure(with_curve(Stream().add(u8{3}))), GXV_ERROR);
  record.level_count = 21;
  EXPECT_EQ(configure(with_curve(Stream().add(u8{3}))), GXV_INVALID);
  EXPECT_EQ(configure(Stream().add(u32{'TULC'})), GXV_INVALID);
}

TEST_F(LateralLeakage, ReportsTheTwoLevelsNextToTheCurrentBrightness) {
  record.figure = 44;
  record.tables[1][1] = 55;
  handler.set_level(25 * kOne);
  handler.set_temperature(99 * kOne);
  // A curve of an unknown kind is the identity.
  EXPECT_EQ(configure(tables().add(u16{1}).add(u16{1}).add(u8{9})), GXV_OK);
  const auto expect = [&](const LeakageStatus::RangeStatus& figure,
                          const LeakageStatus::RangeStatus& expected) {
    EXPECT_EQ(std::memcmp(&figure, &expected, sizeof figure), 0) << figure.last / kOne;
  };
  expect(status().brightness, {25 * kOne, 20 * kOne, 30 * kOne, 55, 20 * kOne, 0x8000});
  expect(status().temperature, {99 * kOne, 10 * kOne, 40 * kOne, 0, 10 * kOne, 0x1'0000});
  EXPECT_EQ(status().factor, 0x8000u);
  EXPECT_EQ(status().figure, 44u);
  handler.set_level(5 * kOne);  // below the range of the tables
  expect(status().brightness, {5 * kOne, 10 * kOne, 20 * kOne, 0, 10 * kOne, 0});
  EXPECT_EQ(pipe.properties.set(GXV::RuntimeProperty::enableLatLeakComp, false), GXV_OK);
  handler.set_level(25 * kOne);
  EXPECT_FALSE(status().is_enabled);
  EXPECT_EQ(status().brightness.low, 10 * kOne);
  EXPECT_EQ(pipe.properties.set(GXV::RuntimeProperty::enableLatLeakComp, true), GXV_OK);
  EXPECT_EQ(status().brightness.low, 20 * kOne);
}
}  // namespace
