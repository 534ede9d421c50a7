#include "display/colour/conversions.h"

#include "display/colour/primaries.h"
#include "display/library/log.h"

namespace {
constexpr double kFixedPointOne = 1 << 28;

constexpr s32 to_fixed_point(double value) {
  return static_cast<s32>(value * kFixedPointOne + (value < 0 ? -0.5 : 0.5));
}

struct YccOffsets {
  double luma, chroma;
};
constexpr ConversionCoefficients make_conversion(const Matrix3& matrix, YccOffsets pre = {},
                                                 YccOffsets post = {}) {
  ConversionCoefficients set{to_fixed_point(pre.luma), to_fixed_point(pre.chroma),
                             to_fixed_point(pre.chroma)};
  for (u32 i = 0; i < 9; ++i) set[3 + i] = to_fixed_point(matrix[i]);
  set[12] = to_fixed_point(post.luma);
  set[13] = set[14] = to_fixed_point(post.chroma);
  return set;
}

constexpr Matrix3 diagonal_matrix(double value) { return {value, 0, 0, 0, value, 0, 0, 0, value}; }
constexpr Matrix3 repeated_row_matrix(double red, double green, double blue) {
  return {red, green, blue, red, green, blue, red, green, blue};
}

// A YCbCr standard is defined by the weights of red and blue in the luma.
struct YccStandard {
  double red_weight, blue_weight;
  constexpr double green_weight() const { return 1 - red_weight - blue_weight; }
};
constexpr YccStandard k601{0.299, 0.114}, k709{0.2126, 0.0722}, k2020{0.2627, 0.0593};

struct SignalRange {
  double luma, chroma, black;
};
constexpr SignalRange kFullRange{1, 1, 0}, kLimitedRange{219 / 256.0, 224 / 256.0, 16 / 256.0},
    kNarrowRange{219 / 256.0, 219 / 256.0, 16 / 256.0};

constexpr ConversionCoefficients rgb_to_ycc(YccStandard standard, SignalRange range) {
  const double red = standard.red_weight, green = standard.green_weight(), blue = standard.blue_weight;
  const double to_blue = range.chroma / 2 / (1 - blue), to_red = range.chroma / 2 / (1 - red);
  return make_conversion({red * range.luma, green * range.luma, blue * range.luma,  //
                          -red * to_blue, -green * to_blue, (1 - blue) * to_blue,   //
                          (1 - red) * to_red, -green * to_red, -blue * to_red},
                         {}, {range.black, 0.5});
}

constexpr ConversionCoefficients ycc_to_rgb(YccStandard standard, SignalRange range) {
  const double luma = 1 / range.luma, from_red = 2 * (1 - standard.red_weight) / range.chroma,
               from_blue = 2 * (1 - standard.blue_weight) / range.chroma;
  return make_conversion({luma, 0, from_red,  //
                          luma, -from_blue * standard.blue_weight / standard.green_weight(),
                          -from_red * standard.red_weight / standard.green_weight(), luma, from_blue, 0},
                         {-range.black, -0.5});
}

constexpr ConversionCoefficients gamut_conversion(const Gamut& from, const Gamut& to) {
  return make_conversion(product(inverse(rgb_to_xyz_matrix(to)), rgb_to_xyz_matrix(from)));
}

constexpr ConversionCoefficients kExtendedRangeConversion = [] {
  ConversionCoefficients set = make_conversion({}, {-0.375, -0.375});
  set[3] = set[7] = set[11] = 538'449'944;
  return set;
}();
constexpr ConversionCoefficients kRgbToLmsConversion{
    0,          0, 0,          95'768'409,  158'955'235, 13'711'811, 42'068'546, 200'799'198,
    25'567'711, 0, 11'119'732, 257'315'723, 0,           0,          0};

constexpr SignalRange kHalfRange{0.5, 0.5, 0.25};

constinit ConversionCoefficients sets[kConversionCount] = {
    make_conversion(diagonal_matrix(1)),
    make_conversion(diagonal_matrix(-1), {}, {1, 1}),
    make_conversion(repeated_row_matrix(k601.red_weight, k601.green_weight(), k601.blue_weight)),
    make_conversion(repeated_row_matrix(1 / 3.0, 1 / 3.0, 1 / 3.0)),
    make_conversion(repeated_row_matrix(-k601.red_weight, -k601.green_weight(), -k601.blue_weight), {},
                    {1, 1}),
    rgb_to_ycc(k601, kFullRange),
    rgb_to_ycc(k601, kLimitedRange),
    rgb_to_ycc(k709, kFullRange),
    rgb_to_ycc(k709, kLimitedRange),
    make_conversion(diagonal_matrix(219 / 256.0), {}, {16 / 256.0, 16 / 256.0}),
    kExtendedRangeConversion,
    ycc_to_rgb(k601, kFullRange),
    ycc_to_rgb(k601, kLimitedRange),
    ycc_to_rgb(k709, kFullRange),
    ycc_to_rgb(k709, kLimitedRange),
    ycc_to_rgb(k709, kLimitedRange),
    ycc_to_rgb(k601, kLimitedRange),
    ycc_to_rgb(k709, kHalfRange),
    rgb_to_ycc(k2020, kNarrowRange),
    rgb_to_ycc(k2020, kLimitedRange),
    rgb_to_ycc(k2020, kFullRange),
    ycc_to_rgb(k2020, kLimitedRange),
    ycc_to_rgb(k2020, kLimitedRange),
    ycc_to_rgb(k2020, kFullRange),
    gamut_conversion(kRec709, kDisplayP3),
    gamut_conversion(kDisplayP3, kRec709),
    gamut_conversion(kDisplayP3, kRec2020),
    gamut_conversion(kRec2020, kDisplayP3),
    make_conversion(diagonal_matrix(1)),
    kRgbToLmsConversion,
    make_conversion({0.4, 0.4, 0.2009, 4.455, -4.851, 0.396, 0.8056, 0.3572, -1.1628}, {}, {0, 0.5}),
};
}  // namespace

const ConversionCoefficients& get_CSC(u32 conversion) {
  if (conversion < kConversionCount) return sets[conversion];
  log_error("GXV %s: Unexpected enum value (%d).\n", __func__, conversion);
  return sets[kNoConversion];
}

void set_panel_conversion(const ConversionCoefficients& set) { sets[kP3ToPanel] = set; }
