// What a frame writes.
#include <cmath>

#include "display/burnin/block.h"
#include "display/burnin/map_rows.h"
#include "display/burnin/registers.h"
#include "display/library/log.h"

namespace GXV {

using namespace bic_registers;

namespace {
u32 fixed(double value, int fraction_bits, u32 bits) {
  return static_cast<u32>(std::ldexp(value, fraction_bits)) & ((1u << bits) - 1);
}

u32 code_of(u32 factor) { return factor == 1 ? 0 : factor == 2 ? 1 : 2; }

template <typename Each, std::size_t count>
void write_each(VelkoRegisterStream& stream, u32 offset, u32 distance,
                const std::array<Each, count>& tables) {
  for (u32 i = 0; i < count; ++i) stream.write(offset + i * distance, tables[i]);
}
}  // namespace

u16 bic_samples_across(u32 width, u32 factor) {
  return static_cast<u16>(factor == 1 ? width : (width + 2 * factor - 3) / factor + 1);
}
u16 bic_samples_down(u32 height, u32 factor) {
  return static_cast<u16>(factor == 1 ? height : (height + factor - 2) / factor + 1);
}

bool UPBlock_BICS_v4::take(u32 dirty) {
  const bool is_dirty = dirty_ & dirty;
  dirty_ &= ~dirty;
  return is_dirty;
}

bool UPBlock_BICS_v4::statistics_enabled() const { return allows_statistics_ && Control{control_}.counts; }

// A frame that changes nothing ends after the first lines.
GXVStatus UPBlock_BICS_v4::program_frame(const SwapRequest& request, bool is_passthrough) {
  constexpr u32 kForStatistics = kTemperature | kStatistics | kLevel | kLight;
  constexpr u32 kForCompensation = kGains | kTables | kFormat | kTunables;
  constexpr u32 kAlways = kCaptures | kControl | kReadOut;
  if (!is_powered_) return GXV_OK;
  is_adopting_ = false;
  if (parked_ && dirty_ & kTables) parked_until_ = request.swap.swap_id;
  follow_limits();
  account_exposure();
  const bool compensates = is_enabled_ && current_ && current_->is_valid && !is_passthrough;
  const bool counts = Control{control_}.counts || dirty_ & kCaptures;
  const u32 work = (compensates ? kForCompensation : 0) | (counts ? kForStatistics : 0) | kAlways;
  if (!(dirty_ & work) && compensates == Control{control_}.compensates) return GXV_OK;

  if (dirty_ & (kGains | kLight)) stream.write(Dimming{fixed(levels_.dimming, 18, 19)});
  if (compensates) program_compensation();
  if (take(kCaptures)) write_captures();
  if (counts) program_statistics();
  if (take(kReadOut)) log_error("%s: no bwr handler\n", "program_bwr");  // nobody knows the panel's read-out
  write_control(compensates, counts);
  return GXV_OK;
}

void UPBlock_BICS_v4::write_control(bool compensates, bool counts) {
  Control control{control_};
  control.compensates = compensates;
  control.counts = counts;
  const bool has_changed = std::exchange(control_, control.word) != control.word;
  if (!take(kControl) && !has_changed) return;
  if (!allows_statistics_) control.counts = 0;
  stream.write(control);
}

// --- Compensation -----------------------------------------------------------------------------------------------------

void UPBlock_BICS_v4::program_compensation() {
  if (take(kTunables)) write_tunables();
  if (take(kFormat)) write_format();
  if (take(kTables)) write_table_addresses();
  if (take(kGains)) write_gains();
}

void UPBlock_BICS_v4::write_tunables() {
  constexpr u32 kOne = 1 << 24;
  stream.write(TunablesA::offset, tunables_[0]);
  stream.write(TunablesB::offset, tunables_[1]);
  for (u32 i = 0; i < 3; ++i) {
    const u32 scale = fixed(params_->channel_scale[i] + 0x1p-25, 24, 26);
    stream.write(ChannelScale{scale ? scale : kOne}, 4 * i);
  }
  stream.write(TunablesC::offset, tunables_[2]);
}

void UPBlock_BICS_v4::write_format() {
  stream.write(Format{0});
  stream.write(Dimensions(pipe.height, pipe.width));
  for (u32 i = 0; i < 3; ++i) {
    const auto [x, y] = current_->scales[i];
    ChannelFormat format;
    format.x_code = code_of(x);
    format.y_code = code_of(y);
    format.has_no_half_row = 1;
    format.sample_bits = params_->sample_bits;
    format.fraction_bits = params_->extra_fraction_bits;
    stream.write(format, 4 * i);
    stream.write(TableGeometry(bic_samples_down(pipe.height, y), bic_samples_across(pipe.width, x)), 4 * i);
  }
}

void UPBlock_BICS_v4::write_table_addresses() {
  for (u32 i = 0; i < 3; ++i) {
    const BicData::Channel& channel = current_->channels[i];
    stream.write(EntriesAddress{static_cast<u32>(channel.entries.device_address())}, 4 * i);
    stream.write(EntriesSize{channel.entries_size}, 4 * i);
    stream.write(DataAddress{static_cast<u32>(channel.data.device_address())}, 4 * i);
    stream.write(DataSize{channel.data_size}, 4 * i);
  }
}

void UPBlock_BICS_v4::write_gains() {
  for (u32 i = 0; i < 3; ++i) stream.write(Headroom{headroom_[i] & 0x1FF'FFFF}, 4 * i);
  stream.write(LightShift{levels_.light_shift});
  stream.write(RelativeLevel{fixed(levels_.relative_level, 18, 20)});
  const u32 shift = levels_.light_shift;
  if (std::exchange(written_.exposure_shift, shift) != shift) write_exposure_tables(shift);
}

void UPBlock_BICS_v4::write_exposure_tables(u32 shift) {
  std::array<u32, kExposureEntries> table;
  for (u32 i = 0; i < 3; ++i) {
    for (u32 k = 0; k < table.size(); ++k) {
      const float level = static_cast<float>(k << shift) / 128;
      table[k] =
          static_cast<u32>(std::floor(std::ldexp(exposure_factor(params_->exposure[i], level), 18) + 0.5f));
    }
    stream.write(kExposureTables + i * 4 * kExposureEntries, table);
  }
}

// The gains make subpixels brighter, so all others are dimmed by what the most worn one needs.
void UPBlock_BICS_v4::update_gains() {
  levels_ = BicLevels::at(*params_, level_ / 65536.0, picture_level_);
  exposure_.set_weights(
      {bis_weight(*params_, levels_, 0), bis_weight(*params_, levels_, 1), bis_weight(*params_, levels_, 2)});
  const double factor = exposure_factor(params_->gains, levels_.relative_level);
  const double rest = 1 / (*std::ranges::max_element(ageing_) * factor + 1);
  gains_.fill(static_cast<u32>(std::floor(std::ldexp(factor * rest, 24) + 0.5)));
  headroom_.fill(static_cast<u32>(std::floor(std::ldexp(rest, 24) + 0.5)));
  dirty_ |= kGains | kLight;
  if (control_ & 3) pipe.request_kpe();
}

void UPBlock_BICS_v4::program_tables() {
  current_->validate(kRunLimits);
  update_gains();
  dirty_ |= kTables | kFormat | kTunables;
  is_adopting_ = true;
  pipe.request_kpe();
}

void UPBlock_BICS_v4::set_level(u32 level) {
  account_exposure();  // by the old one
  level_ = level;
  dirty_ |= kLevel;
  update_gains();
}

// A bright picture leaves less light to each of its pixels. The next frame says so.
void UPBlock_BICS_v4::set_picture_level(double level) {
  if (!is_powered_ || std::exchange(picture_level_, level) == level) return;
  levels_ = BicLevels::at(*params_, level_ / 65536.0, level);
  dirty_ |= kLight;
}

// --- Statistics -------------------------------------------------------------------------------------------------------

// How much a frame can add depends on the brightest light of the panel, which may become known late.
void UPBlock_BICS_v4::follow_limits() {
  if (std::exchange(highest_brightness_, pipe.highest_brightness) == pipe.highest_brightness) return;
  exposure_.set_max_frame_increment(bic_max_frame_increment(*params_, highest_brightness_ / 65536.0));
}

void UPBlock_BICS_v4::write_captures() {
  constexpr u32 kUnits = ~0x7Fu;
  for (u32 i = 0; i < 3; ++i) {
    const IoMemory& memory = exposure_.captures[i];
    stream.write(CaptureAddress{static_cast<u32>(memory.device_address()) & kUnits}, 4 * i);
    stream.write(CaptureSize{memory.size() & kUnits}, 4 * i);
  }
}

void UPBlock_BICS_v4::program_statistics() {
  constexpr u32 kMode = 2;
  if (take(kStatistics)) {
    stream.write(Statistics{0});
    stream.write(StatisticsDimensions(pipe.height, pipe.width));
    stream.write(StatisticsMode{kMode});
    dirty_ |= kLight;
  }
  if (take(kTemperature)) write_temperatures();
  if (!take(kLevel | kLight)) return;
  stream.write(BandLevel{fixed(levels_.band_level, 18, 20)});
  stream.write(Reference{fixed(levels_.reference, 18, 19)});
  stream.write(Slope{fixed(params_->slope, 18, 19)});
  stream.write(SlopeOffset{fixed(picture_level_, 18, 19)});
  const u32 shift = levels_.statistics_shift;
  stream.write(StatisticsShift{shift});
  if (std::exchange(written_.light_shift, shift) != shift)
    write_each(stream, kLightTables, 0x104, bic_light_table(*params_, 1u << shift));
}

void UPBlock_BICS_v4::write_temperatures() {
  const auto grid = temperatures_
                        ? BicTemperatureGrid::of(wear_by_heat_, pipe.width, pipe.height, *temperatures_)
                        : BicTemperatureGrid::of(wear_by_heat_, pipe.width, pipe.height,
                                                 static_cast<s32>(params_->reference_temperature * 65536));
  stream.write(kColumnBounds, grid.axes[0].bounds);
  stream.write(kColumnSlopes, grid.axes[0].slopes);
  stream.write(kRowBounds, grid.axes[1].bounds);
  stream.write(kRowSlopes, grid.axes[1].slopes);
  for (u32 row = 0; row < grid.rows.size(); ++row)
    stream.write(kTemperatureGrid + row * kGridRow, grid.rows[row]);
  write_each(stream, kTemperatureTables, kTemperatureTable, grid.tables);
}

void UPBlock_BICS_v4::set_temperatures(const PanelTemperatures* temperatures) {
  temperatures_ = temperatures;
  request_gains_update();
}
void UPBlock_BICS_v4::request_gains_update() {
  dirty_ |= kTemperature;
  pipe.request_kpe();
}

void UPBlock_BICS_v4::set_statistics_allowed(bool allowed) {
  if (allowed == allows_statistics_) return;
  account_exposure();
  accounted_until_ = 0;
  allows_statistics_ = allowed;
  dirty_ |= kControl;
}

void UPBlock_BICS_v4::accumulate_stats(std::span<const float, 129>, float* first, float* second,
                                       bool accumulate) const {
  constexpr float kPerPixel = 3.375f;  // bytes
  const float line = is_powered_ ? static_cast<float>(pipe.width + pipe.width % 2) * kPerPixel : 0;
  for (float* const total : {first, second}) *total = (accumulate ? *total : 0) + line;
}

// --- A part of the panel ----------------------------------------------------------------------------------------------

bool UPBlock_BICS_v4::is_ready(ActiveRegion&) {
  if (is_adopting_ || (current_ && current_->is_initialised && !current_->is_valid)) return false;
  const Control control{control_};
  const bool counts = control.counts || dirty_ & kCaptures;
  if (control.compensates && dirty_ & (kGains | kTables | kFormat | kTunables)) return false;
  return !(counts && dirty_ & (kTemperature | kStatistics | kLevel | kCaptures));
}

GXVStatus UPBlock_BICS_v4::program_active_region(const ActiveRegion& region) {
  const u32 first_row = static_cast<u32>(region.margin.y), rows = region.margin.height;
  for (u32 i = 0; i < 3; ++i) {
    const u32 across = stream.read<TableGeometry>(4 * i).low;
    const auto [first, entries, count] =
        rows_of_map(stream.read<ChannelFormat>(4 * i), across, first_row, rows);
    stream.write(FirstEntries{first}, 4 * i);
    stream.write(EntriesOfRows{entries}, 4 * i);
    stream.write(GeometryOfRows(count, across), 4 * i);
  }
  return GXV_OK;
}

}  // namespace GXV
