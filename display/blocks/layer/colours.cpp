#include "display/blocks/layer/colours.h"

#include <algorithm>

#include "display/colour/conversions.h"
#include "display/colour/curve_lut.h"
#include "display/colour/transfer_functions.h"

namespace GXV {
namespace {
using PixelFormat = PixelFormatDescriptor;

union ColourControl {
  static constexpr u32 offset = 0x500E0;
  u32 word = 0;
  Bit32<0> is_bypassed;  // bypasses the whole conversion
  Bit32<4> no_conversion;
  Bit32<8> not_decoded;
  Bit32<12> same_gamut;
  Bit32<16> not_encoded;
};

// Registers of a matrix: first 3 offsets for its input and 9 coefficients, then 3 offsets for its output
constexpr u32 kConversionRegister = 0x500E4, kConversionOutputRegister = 0x50114;
constexpr u32 kGamutRegister = 0x50120, kGamutOutputRegister = 0x50150;
constexpr FixedPointFormat kOffsetFormat{2, 24}, kCoefficientFormat{4, 12}, kScaleFormat{16, 16};
constexpr u32 kFullBrightness = 1 << 16;

constexpr LutKnot kDecodingKnots[] = {{0, 0}, {0x200, 0x10'0000}, {0x201, 0x12'0000}};
constexpr LutLayout kDecodingLayout{.samples = 514,
                                    .knots = kDecodingKnots,
                                    .full_scale = 0x100'0000,
                                    .output_bits = 24,
                                    .table_register = 0x52000};
// The knots of the encoding curve: one for each octave, up to far above white.
constexpr auto kEncodingKnots = [] {
  std::array<LutKnot, 24> knots{{{0, 0}, {0x40, 0x40}}};
  for (u32 k = 3; k <= 21; ++k) knots[k - 1] = {0x20 * k, 1u << (k + 4)};
  knots[21] = {0x2E0, 0x400'0000};
  knots[22] = {0x360, 0x800'0000};
  knots[23] = {0x367, 0xF00'0000};
  return knots;
}();
constexpr LutLayout kEncodingLayout{.samples = 872,
                                    .knots = kEncodingKnots,
                                    .full_scale = 0x100'0000,
                                    .output_bits = 28,
                                    .table_register = 0x54118};

void program_curve(const LayerRegisters& registers, double (*curve)(double), LutLayout layout) {
  layout.table_register += registers.base;
  program_lut(registers.stream, curve, layout);
}

void write_matrix(const LayerRegisters& registers, const ColourMatrix::Words& words, u32 first, u32 after) {
  registers.write(first, std::span(words).first<12>());
  registers.write(after, std::span(words).last<3>());
}
}  // namespace

u32 select_csc(const HostSurface& surface, const PixelFormatDescriptor* format) {
  if (!format) return kYcc601FullToRgb;
  if (supports_extended_range(*format) && !surface.has_panel_gamut()) return kExtendedRangeToRgb;
  if (format->is_rgb()) return kNoConversion;
  if (format->colour_class == 2) return kHalfRangeYccToRgb;
  if (format->packing == PixelFormat::passthrough) return kNoConversion;
  const bool is_limited = format->colour_class == 1 || format->colour_class == 5 || format->colour_class == 7;
  enum MatrixCode : u8 { kBt709 = 1, kSmpte240 = 7, kBt2020 = 9 };
  switch (surface.matrix_code) {
    case kBt2020:
      if (!is_limited) return kYcc2020FullToRgb;
      return format->size == 12 ? kYcc2020ToRgb12Bit : kYcc2020ToRgb;
    case kBt709:
    case kSmpte240:
      if (!is_limited) return kYcc709FullToRgb;
      return format->size == 10 ? kYcc709ToRgb10Bit : kYcc709ToRgb;
    default: return is_limited ? kYcc601ToRgb : kYcc601FullToRgb;
  }
}

bool build_csc(u32 conversion, ColourMatrix::Words& words, FixedPointFormat offsets,
               FixedPointFormat coefficients) {
  if (conversion == kNoConversion) return false;
  ColourMatrix matrix;
  matrix.append_conversion(get_CSC(conversion));
  words = matrix.words(offsets, coefficients, offsets);
  return true;
}

void LayerColours::invalidate_register_cache() {
  conversion_ = gamut_ = kUnknownConversion;
  has_decoding_ = has_encoding_ = false;
}

bool LayerColours::program_conversion(const LayerRegisters& registers, u32 conversion) {
  if (conversion == conversion_) return true;
  ColourMatrix::Words words;
  if (!build_csc(conversion, words, kOffsetFormat, kCoefficientFormat)) return false;
  write_matrix(registers, words, kConversionRegister, kConversionOutputRegister);
  conversion_ = conversion;
  return true;
}

// Returns the factor by which the surface is dimmed (16.16). It is applied to linear light, except for surfaces in the
// panel's colour space, whose signals are not decoded. PQ signals contain an absolute brightness, so they are not
// scaled.
u32 LayerColours::output_scale(const HostSurface& surface) const {
  if (is_perceptually_quantized(surface)) return kFullBrightness;
  const float scale = dimming_factor() / surface.peak_to_white_ratio();
  return static_cast<u32>(std::max(scale, 0.0f) * kFullBrightness + 0.5f);
}

bool LayerColours::program_output_matrix(const LayerRegisters& registers, const HostSurface& surface) {
  const u32 scale = output_scale(surface);
  if (surface.has_panel_gamut() && scale == kFullBrightness) return false;
  const u32 gamut = surface.has_panel_gamut() ? kNoConversion : k709ToP3;
  if (gamut == gamut_ && scale == scale_) return true;
  ColourMatrix matrix;
  matrix.append_conversion(get_CSC(gamut));
  if (scale != kFullBrightness) matrix.scale_rows(std::array<u64, 3>{scale, scale, scale}, kScaleFormat);
  write_matrix(registers, matrix.words(kOffsetFormat, kCoefficientFormat, kOffsetFormat), kGamutRegister,
               kGamutOutputRegister);
  gamut_ = gamut;
  scale_ = scale;
  return true;
}

void LayerColours::program(const LayerRegisters& registers, const HostSurface& surface,
                           const PixelFormatDescriptor& format) {
  programmed_dimming_factor_ = dimming_factor();
  if (format.packing == PixelFormat::passthrough) {
    registers.write(ColourControl{1});
    return;
  }
  // `isSurfaceFormatSupported` returns false for half floats that are not encoded as sRGB. They contain linear light,
  // which needs no decoding.
  const bool is_light = format.is_rgb() && !isSurfaceFormatSupported(&surface);
  ColourControl control;
  control.no_conversion = !program_conversion(registers, select_csc(surface, &format));
  control.not_decoded = surface.has_panel_gamut() || is_light;
  if (!control.not_decoded && !std::exchange(has_decoding_, true))
    program_curve(registers, srgb_decode, kDecodingLayout);
  control.same_gamut = !program_output_matrix(registers, surface);
  control.not_encoded = surface.has_panel_gamut() && !is_light;
  if (!control.not_encoded && !std::exchange(has_encoding_, true))
    program_curve(registers, srgb_encode, kEncodingLayout);
  control.is_bypassed =
      control.no_conversion && control.not_decoded && control.same_gamut && control.not_encoded;
  registers.write(control);
}

}  // namespace GXV
