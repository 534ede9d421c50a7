#include "display/colour/conversions.h"

#include "display/colour/primaries.h"
#include "display/library/log.h"

namespace {
constexpr double kOne = 1 << 28;

constexpr s32 fixed(double value) { return static_cast<s32>(value * kOne + (value < 0 ? -0.5 : 0.5)); }

struct Offsets {
  double luma, chroma;
};
constexpr ConversionSet make(const Matrix3& matrix, Offsets pre = {}, Offsets post = {}) {
  ConversionSet set{fixed(pre.luma), fixed(pre.chroma), fixed(pre.chroma)};
  for (u32 i = 0; i < 9; ++i) set[3 + i] = fixed(matrix[i]);
  set[12] = fixed(post.luma);
  set[13] = set[14] = fixed(post.chroma);
  return set;
}

constexpr Matrix3 diagonal(double value) { return {value, 0, 0, 0, value, 0, 0, 0, value}; }
constexpr Matrix3 same_rows(double red, double green, double blue) {
  return {red, green, blue, red, green, blue, red, green, blue};
}

// A YCbCr standard is defined by the weights of red and blue in the luma.
struct Standard {
  double red, blue;
  constexpr double green() const { return 1 - red - blue; }
};
constexpr Standard k601{0.299, 0.114}, k709{0.2126, 0.0722}, k2020{0.2627, 0.0593};

struct Range {
  double luma, chroma, black;
};
constexpr Range kFull{1, 1, 0}, kLimited{219 / 256.0, 224 / 256.0, 16 / 256.0},
    kNarrow{219 / 256.0, 219 / 256.0, 16 / 256.0};

constexpr ConversionSet to_ycc(Standard standard, Range range) {
  const double red = standard.red, green = standard.green(), blue = standard.blue;
  const double to_blue = range.chroma / 2 / (1 - blue), to_red = range.chroma / 2 / (1 - red);
  return make({red * range.luma, green * range.luma, blue * range.luma,  //
               -red * to_blue, -green * to_blue, (1 - blue) * to_blue,   //
               (1 - red) * to_red, -green * to_red, -blue * to_red},
              {}, {range.black, 0.5});
}

constexpr ConversionSet to_rgb(Standard standard, Range range) {
  const double luma = 1 / range.luma, from_red = 2 * (1 - standard.red) / range.chroma,
               from_blue = 2 * (1 - standard.blue) / range.chroma;
  return make({luma, 0, from_red,  //
               luma, -from_blue * standard.blue / standard.green(),
               -from_red * standard.red / standard.green(), luma, from_blue, 0},
              {-range.black, -0.5});
}

constexpr ConversionSet between(const Gamut& from, const Gamut& to) {
  return make(product(inverse(rgb_to_xyz_matrix(to)), rgb_to_xyz_matrix(from)));
}

constexpr ConversionSet kExpanded = [] {
  ConversionSet set = make({}, {-0.375, -0.375});
  set[3] = set[7] = set[11] = 538'449'944;
  return set;
}();
constexpr ConversionSet kLms{0,          0,           0,           95'768'409, 158'955'235,
                             13'711'811, 42'068'546,  200'799'198, 25'567'711, 0,
                             11'119'732, 257'315'723, 0,           0,          0};

constexpr Range kDoubled{0.5, 0.5, 0.25};

constinit ConversionSet sets[kConversions] = {
    make(diagonal(1)),
    make(diagonal(-1), {}, {1, 1}),
    make(same_rows(k601.red, k601.green(), k601.blue)),
    make(same_rows(1 / 3.0, 1 / 3.0, 1 / 3.0)),
    make(same_rows(-k601.red, -k601.green(), -k601.blue), {}, {1, 1}),
    to_ycc(k601, kFull),
    to_ycc(k601, kLimited),
    to_ycc(k709, kFull),
    to_ycc(k709, kLimited),
    make(diagonal(219 / 256.0), {}, {16 / 256.0, 16 / 256.0}),
    kExpanded,
    to_rgb(k601, kFull),
    to_rgb(k601, kLimited),
    to_rgb(k709, kFull),
    to_rgb(k709, kLimited),
    to_rgb(k709, kLimited),
    to_rgb(k601, kLimited),
    to_rgb(k709, kDoubled),
    to_ycc(k2020, kNarrow),
    to_ycc(k2020, kLimited),
    to_ycc(k2020, kFull),
    to_rgb(k2020, kLimited),
    to_rgb(k2020, kLimited),
    to_rgb(k2020, kFull),
    between(kRec709, kDisplayP3),
    between(kDisplayP3, kRec709),
    between(kDisplayP3, kRec2020),
    between(kRec2020, kDisplayP3),
    make(diagonal(1)),
    kLms,
    make({0.4, 0.4, 0.2009, 4.455, -4.851, 0.396, 0.8056, 0.3572, -1.1628}, {}, {0, 0.5}),
};
}  // namespace

const ConversionSet& get_CSC(u32 conversion) {
  if (conversion < kConversions) return sets[conversion];
  log_error("GXV %s: Unexpected enum value (%d).\n", __func__, conversion);
  return sets[kNoConversion];
}

void set_panel_conversion(const ConversionSet& set) { sets[kToPanel] = set; }
