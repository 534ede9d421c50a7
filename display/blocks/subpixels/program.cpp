// Writes the subpixel correction to the hardware with a frame. Each colour has tables by brightness and grey level, and
// a plane with a correction for each part of the panel.
#include <algorithm>

#include "display/blocks/subpixels/block.h"
#include "display/burnin/map_rows.h"

namespace GXV {
namespace {
union Control {
  static constexpr u32 offset = 0x98004;
  u32 word = 2;
  Bit32<0> enabled;
};
using Origin = WordRegister<0x98008>;
using PanelDimensions = HalfwordPairRegister<0x9800C>;  // height and width
using BrightnessCode = WordRegister<0x98010>;
constexpr u32 kBrightnessCodesRegister = 0x98014, kBrightnessSlopesRegister = 0x98040;

// Registers of the first colour
union PlaneFormat {
  static constexpr u32 offset = 0x98068;
  u32 word = 0x505;  // one sample for each 2 x 2 subpixels of a colour
  Field32<2, 3> y_exponent;
  Field32<6, 7> row_phase;
  Bit32<8> has_no_half_row;
};
// The number of rows and the length of a row in samples. Only the length is rounded up to a multiple of 128.
using PlaneGeometry = HalfwordPairRegister<0x98074>;
using SampleDataAddress = WordRegister<0x98080>;
using SampleDataSize = WordRegister<0x9808C>;
using MapTableAddress = WordRegister<0x980B0>;
using MapTableSize = WordRegister<0x980BC>;
using UpdatedEntriesOffset = WordRegister<0x98108>;
using UpdatedEntriesSize = WordRegister<0x98114>;
using RowDimensions = HalfwordPairRegister<0x98120>;

constexpr u32 kNodeCount = 17, kLastNodeIndex = kNodeCount - 1, kFixedPointOne = 0x3FFF;
using CurveNodeValues = std::array<u32, kNodeCount>;

constexpr u32 slope(u32 from, u32 to) {
  constexpr u32 kSteepest = 0x1000'0000;
  return to == from ? kSteepest : kSteepest / (to - from);
}
template <std::size_t count>
std::array<u32, count - 1> compute_slopes(const std::array<u32, count>& values) {
  std::array<u32, count - 1> result;
  for (u32 i = 0; i < result.size(); ++i) result[i] = slope(values[i], values[i + 1]);
  return result;
}

u32 scale_grey(u32 grey) { return grey * kFixedPointOne / 255; }

// The nodes of the correction curve for one colour and brightness
struct CorrectionCurve {
  CurveNodeValues greys, values, outputs;
  std::array<u32, kLastNodeIndex> index;
};

CorrectionCurve make_curve(const SPUCDataset& data, const SPUCDataset::Row& row) {
  CorrectionCurve curve;
  for (u32 i = 0; i < kNodeCount; ++i) {
    const u32 point = std::min(i, SPUCDataset::kTableLevelCount - 1);
    curve.greys[i] = scale_grey(data.greys[point]);
    curve.values[i] = row[point];
    curve.outputs[i] = i ? curve.values[i - 1] : 0;
  }
  curve.outputs[kLastNodeIndex] = kFixedPointOne;
  curve.index[0] = 0;
  std::copy_n(curve.greys.begin(), curve.index.size() - 1, curve.index.begin() + 1);
  return curve;
}

// Some panels need two additional points between black and the first grey level.
CorrectionCurve make_curve_with_dark_points(const SPUCDataset& data, const SPUCDataset::Row& row,
                                            const SPUCDataset::Row& upper_row) {
  static constexpr u32 kAdded = 2, kDark = 512;
  const auto value = [](const SPUCDataset::Row& from, u32 i) -> u32 {
    switch (i) {
      case 0: return 0;
      case 1: return kDark;
      case 2: return std::max<u32>(from[1], kDark) - kDark;
      default: return from[std::min(i - kAdded, SPUCDataset::kTableLevelCount - 1)];
    }
  };
  CorrectionCurve curve;
  for (u32 i = 0; i < kNodeCount; ++i) {
    const u32 point = i > kAdded ? std::min(i - kAdded, SPUCDataset::kTableLevelCount - 1) : 0;
    curve.greys[i] = scale_grey(data.greys[point]);
    curve.values[i] = value(row, i);
    curve.outputs[i] = value(upper_row, i);
  }
  curve.greys[1] = 1;
  curve.greys[2] = 63;
  curve.outputs[kLastNodeIndex] = kFixedPointOne;
  curve.index = {0, 0, 64};
  std::copy_n(curve.greys.begin() + 3, curve.index.size() - 3, curve.index.begin() + 3);
  return curve;
}
}  // namespace

u32 UPBlock_SPUC_v1::brightness_to_code(u32 nits) const {
  // Panels of this generation use brightness codes with ten bits instead of nits.
  const bool takes_codes = pipe.panel->generation == 2;
  return takes_codes ? static_cast<u32>(nits / 1500.0 * 1023.0) : nits;
}

void UPBlock_SPUC_v1::set_brightness(u32 nits) {
  if (std::exchange(brightness_, nits) == nits || !is_requested_) return;
  settings_changed = true;
  pipe.request_kpe();
}

// Returns the data set for the current brightness. If there is none, the previous data set stays in use.
SPUCDataset* UPBlock_SPUC_v1::select_dataset() const {
  if (current_ && current_->covers_brightness(brightness_)) return current_;
  const auto found = std::ranges::find_if(datasets_, [&](const CorrectionDataset& each) {
    return each->is_ready && each->covers_brightness(brightness_);
  });
  return found == datasets_.end() ? current_ : found->get();
}

GXVStatus UPBlock_SPUC_v1::program_frame(const SwapRequest&, bool) {
  if (!std::exchange(settings_changed, false)) return GXV_OK;
  SPUCDataset* const wanted = is_requested_ ? select_dataset() : nullptr;
  const bool has_lost_registers = std::exchange(needs_full_program, false);
  // If the last frame had not been applied, all registers would have to be written again. So it was applied, and the
  // hardware no longer uses the replaced data sets.
  if (!has_lost_registers) replaced_.clear();
  if (std::exchange(current_, wanted) != wanted || has_lost_registers) {
    if (wanted)
      program_dataset(*wanted);
    else
      stream.write(Control{});
  }
  if (wanted) stream.write(BrightnessCode{brightness_to_code(brightness_ >> 16)});
  return GXV_OK;
}

void UPBlock_SPUC_v1::program_dataset(const SPUCDataset& dataset) {
  constexpr u32 kUnits = ~0x7Fu;
  program_tables(dataset);
  for (u32 i = 0; i < dataset.planes.size(); ++i) {
    const auto& [samples, entries, size] = dataset.planes[i];
    stream.write(PlaneFormat{}, 4 * i);
    stream.write(PlaneGeometry(dataset.rows, (dataset.columns + 127) & kUnits), 4 * i);
    stream.write(SampleDataAddress{static_cast<u32>(samples.device_address()) & kUnits}, 4 * i);
    stream.write(SampleDataSize{size}, 4 * i);
    stream.write(MapTableAddress{static_cast<u32>(entries.device_address()) & kUnits}, 4 * i);
    stream.write(MapTableSize{entries.size()}, 4 * i);
  }
  stream.write(Origin{0});
  stream.write(PanelDimensions(dataset.height, dataset.width));
  Control control;
  control.enabled = 1;
  stream.write(control);
}

void UPBlock_SPUC_v1::program_tables(const SPUCDataset& dataset) {
  constexpr u32 kTableLevelCount = SPUCDataset::kTableLevelCount;
  std::array<u32, kTableLevelCount> codes;
  std::ranges::transform(dataset.brightness, codes.begin(),
                         [&](u32 nits) { return brightness_to_code(nits); });
  stream.write(kBrightnessCodesRegister, codes);
  stream.write(kBrightnessSlopesRegister, compute_slopes(codes));
  const auto& upper_values = SpucData::tables(dataset.version) == 1 ? dataset.values : dataset.upper_values;
  for (u32 k = 0; k < 3 * kTableLevelCount; ++k) {
    const u32 row = k / 3, colour = k % 3;
    const SPUCDataset::Row& values = dataset.values[colour][row];
    const CorrectionCurve curve =
        replaces_darkest_greys_ ? make_curve_with_dark_points(dataset, values, upper_values[colour][row])
                                : make_curve(dataset, values);
    const auto inner = [](const CurveNodeValues& nodes) {
      return std::span(nodes).subspan(1, kNodeCount - 2);
    };
    stream.write(0x9A000 + 60 * k, inner(curve.greys));
    stream.write(0x9B080 + 64 * k, compute_slopes(curve.greys));
    stream.write(0x9A7BC + 64 * k, std::span(curve.values).first(kLastNodeIndex));
    stream.write(0x9AFFC + 4 * k, {&curve.values[kLastNodeIndex], 1});
    stream.write(0x9B8C0 + 60 * k, inner(curve.outputs));
    stream.write(0x9C940 + 64 * k, compute_slopes(curve.outputs));
    stream.write(0x9C07C + 64 * k, curve.index);
    stream.write(0x9C8BC + 4 * k, {&kFixedPointOne, 1});
  }
}

GXVStatus UPBlock_SPUC_v1::program_active_region(const ActiveRegion& region) {
  if (!current_) return GXV_OK;
  const u32 first_row = static_cast<u32>(region.margin.y), across = (current_->columns + 127) & ~0x7Fu;
  const MapRows rows = find_map_rows(PlaneFormat{}, across, first_row, region.margin.height);
  for (u32 i = 0; i < current_->planes.size(); ++i) {
    stream.write(UpdatedEntriesOffset{rows.first_entry}, 4 * i);
    stream.write(UpdatedEntriesSize{rows.entries}, 4 * i);
    stream.write(RowDimensions(rows.count, across), 4 * i);
  }
  return GXV_OK;
}

}  // namespace GXV
