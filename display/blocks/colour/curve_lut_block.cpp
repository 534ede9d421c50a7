#include "display/blocks/colour/curve_lut_block.h"

#include "display/colour/curve_lut.h"
#include "display/colour/transfer_functions.h"

namespace GXV {
namespace {
union Control {  // the first word of the settings
  static constexpr u32 offset = 0x8C004;
  u32 word = 0;
  Bit32<0> enabled;
};
constexpr u32 kEncodingTableRegister = 0x8C32C,
              kDecodingTableRegister = 0x8C6B0;  // registers of the tables' first entries
constexpr LutKnot kEncodingKnots[] = {{0, 0},          {64, 0x8000},    {96, 0x1'0000},  {128, 0x2'0000},
                                      {160, 0x4'0000}, {192, 0x8'0000}, {224, 0x10'0000}};
constexpr LutLayout kEncodingLayout{.samples = 225,
                                    .knots = kEncodingKnots,
                                    .full_scale = 0x8000,
                                    .output_bits = 15,
                                    .table_register = kEncodingTableRegister};
constexpr LutKnot kDecodingKnots[] = {{0, 0}, {127, 0x10'0000}, {128, 0x12'0000}};
constexpr LutLayout kDecodingLayout{.samples = 129,
                                    .knots = kDecodingKnots,
                                    .full_scale = 0x3'FFFF,
                                    .output_bits = 19,
                                    .table_register = kDecodingTableRegister};
}  // namespace

bool UPBlock_CurveLUT::did_boot() {
  if (pipe.is_lcd) return true;
  tables_ = std::make_unique<SavedTables>();
  stream.read(Control::offset, tables_->settings);
  if (!Control{tables_->settings[0]}.enabled) {
    tables_->encoding = sample_curve_to_lut(srgb_encode, kEncodingLayout);
    tables_->decoding = sample_curve_to_lut(srgb_decode, kDecodingLayout);
  } else {
    tables_->encoding.resize(kEncodingLayout.samples);
    tables_->decoding.resize(kDecodingLayout.samples);
    stream.read(kEncodingTableRegister, tables_->encoding);
    stream.read(kDecodingTableRegister, tables_->decoding);
  }
  return true;
}

// The filter between the two tables also reads neighbouring pixels, so the region needs a margin.
bool UPBlock_CurveLUT::is_ready(ActiveRegion& region) {
  if (tables_) region.has_filter_margin = Control{tables_->settings[0]}.enabled;
  return !tables_ || !needs_tables_;
}

GXVStatus UPBlock_CurveLUT::program_frame(const SwapRequest&, bool) {
  if (!tables_ || !std::exchange(needs_tables_, false)) return GXV_OK;
  stream.write(Control::offset, tables_->settings);
  stream.write(kEncodingTableRegister, tables_->encoding);
  stream.write(kDecodingTableRegister, tables_->decoding);
  return GXV_OK;
}

}  // namespace GXV
