// Programs the statistics of the hardware, which measure how much a frame wears each subpixel.
#include "display/burnin/block.h"
#include "display/burnin/registers.h"

namespace GXV {

using namespace bic_registers;

namespace {
template <typename Each, std::size_t count>
void write_tables(VelkoRegisterStream& stream, u32 offset, u32 distance,
                  const std::array<Each, count>& tables) {
  for (u32 i = 0; i < count; ++i) stream.write(offset + i * distance, tables[i]);
}
}  // namespace

bool UPBlock_BICS_v4::statistics_enabled() const { return allows_statistics_ && Control{control_}.counts; }

// Recalculates how much a single frame can add to the sums of the wear. This depends on the highest brightness of the
// panel, which may become known late.
void UPBlock_BICS_v4::update_brightness_limits() {
  if (std::exchange(highest_brightness_, pipe.highest_brightness) == pipe.highest_brightness) return;
  exposure_.set_max_exposure_per_frame(bic_max_exposure_per_frame(*params_, highest_brightness_ / 65536.0));
}

void UPBlock_BICS_v4::write_capture_addresses() {
  constexpr u32 kUnits = ~0x7Fu;
  for (u32 i = 0; i < 3; ++i) {
    const IoMemory& memory = exposure_.captures[i];
    stream.write(CaptureAddress{static_cast<u32>(memory.device_address()) & kUnits}, 4 * i);
    stream.write(CaptureSize{memory.size() & kUnits}, 4 * i);
  }
}

void UPBlock_BICS_v4::program_statistics() {
  constexpr u32 kMode = 2;
  if (consume_change(kStatisticsSettings)) {
    stream.write(Statistics{0});
    stream.write(StatisticsDimensions(pipe.height, pipe.width));
    stream.write(StatisticsMode{kMode});
    dirty_ |= kExposureSettings;
  }
  if (consume_change(kTemperatures)) write_temperatures();
  if (!consume_change(kBrightnessLevel | kExposureSettings)) return;
  stream.write(BandLevel{to_fixed_point(levels_.band_level, 18, 20)});
  stream.write(ReferenceLevel{to_fixed_point(levels_.reference, 18, 19)});
  stream.write(Slope{to_fixed_point(params_->slope, 18, 19)});
  stream.write(SlopeOffset{to_fixed_point(picture_level_, 18, 19)});
  const u32 shift = levels_.statistics_shift;
  stream.write(StatisticsShift{shift});
  if (std::exchange(written_.light_shift, shift) != shift)
    write_tables(stream, kLightTablesOffset, 0x104, bic_wear_by_light_table(*params_, 1u << shift));
}

void UPBlock_BICS_v4::write_temperatures() {
  const PanelTemperatures* const known = part_temperatures_ ? part_temperatures_ : whole_temperature_;
  const auto grid = known ? BicTemperatureGrid::of(wear_by_heat_, pipe.width, pipe.height, *known)
                          : BicTemperatureGrid::of(wear_by_heat_, pipe.width, pipe.height,
                                                   static_cast<s32>(params_->reference_temperature * 65536));
  stream.write(kColumnBoundsOffset, grid.axes[0].bounds);
  stream.write(kColumnSlopesOffset, grid.axes[0].slopes);
  stream.write(kRowBoundsOffset, grid.axes[1].bounds);
  stream.write(kRowSlopesOffset, grid.axes[1].slopes);
  for (u32 row = 0; row < grid.rows.size(); ++row)
    stream.write(kTemperatureGridOffset + row * kGridRowStride, grid.rows[row]);
  write_tables(stream, kTemperatureTablesOffset, kTemperatureTableStride, grid.tables);
}

void UPBlock_BICS_v4::attach_temperature_2d(const PanelTemperatures* parts) {
  part_temperatures_ = parts;
  request_gains_update();
}
void UPBlock_BICS_v4::attach_temperature_1d(const PanelTemperatures* whole) {
  whole_temperature_ = whole;
  request_update_unless_held();
}
void UPBlock_BICS_v4::request_update_unless_held() {
  if (!part_temperatures_) request_gains_update();
}
void UPBlock_BICS_v4::request_gains_update() {
  dirty_ |= kTemperatures;
  pipe.request_kpe();
}

void UPBlock_BICS_v4::set_statistics_allowed(bool allowed) {
  if (allowed == allows_statistics_) return;
  end_measurement();
  allows_statistics_ = allowed;
  dirty_ |= kControlWord;
}

}  // namespace GXV
