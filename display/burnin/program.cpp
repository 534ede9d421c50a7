// Programs the burn-in hardware for a frame. Only registers whose values have changed are written.
#include <cmath>

#include "display/burnin/block.h"
#include "display/burnin/map_rows.h"
#include "display/burnin/registers.h"
#include "display/library/log.h"

namespace GXV {

using namespace bic_registers;

u16 bic_sample_column_count(u32 width, u32 factor) {
  return static_cast<u16>(factor == 1 ? width : (width + 2 * factor - 3) / factor + 1);
}
u16 bic_sample_row_count(u32 height, u32 factor) {
  return static_cast<u16>(factor == 1 ? height : (height + factor - 2) / factor + 1);
}

bool UPBlock_BICS_v4::consume_change(u32 dirty) {
  const bool is_dirty = dirty_ & dirty;
  dirty_ &= ~dirty;
  return is_dirty;
}

// Programs the block for a frame. Returns early if nothing has changed.
GXVStatus UPBlock_BICS_v4::program_frame(const SwapRequest& request, bool is_passthrough) {
  constexpr u32 kForStatistics = kTemperatures | kStatisticsSettings | kBrightnessLevel | kExposureSettings;
  constexpr u32 kForCompensation = kGains | kTableAddresses | kMapFormats | kTunables;
  constexpr u32 kAlways = kCaptureAddresses | kControlWord | kReadOutTiming;
  if (!is_powered_) return GXV_OK;
  is_adopting_ = false;
  if (retired_ && dirty_ & kTableAddresses) retired_until_ = request.swap.swap_id;
  update_brightness_limits();
  record_exposure();
  const bool compensates = can_compensate() && !is_passthrough;
  const bool counts = Control{control_}.counts || dirty_ & kCaptureAddresses;
  u32 work = kAlways;
  if (compensates) work |= kForCompensation;
  if (counts) work |= kForStatistics;
  if (!(dirty_ & work) && compensates == Control{control_}.compensates) return GXV_OK;

  if (dirty_ & (kGains | kExposureSettings)) stream.write(Dimming{to_fixed_point(levels_.dimming, 18, 19)});
  if (compensates) program_compensation();
  if (consume_change(kCaptureAddresses)) write_capture_addresses();
  if (counts) program_statistics();
  // The register for the read-out timing is not written, because nothing provides this timing.
  if (consume_change(kReadOutTiming)) log_error("%s: no bwr handler\n", "program_bwr");
  write_control(compensates, counts);
  return GXV_OK;
}

void UPBlock_BICS_v4::write_control(bool compensates, bool counts) {
  Control control{control_};
  control.compensates = compensates;
  control.counts = counts;
  const bool has_changed = std::exchange(control_, control.word) != control.word;
  if (!consume_change(kControlWord) && !has_changed) return;
  if (!allows_statistics_) control.counts = 0;
  stream.write(control);
}

// --- Compensation ----------------------------------------------------------------------------------------------------

void UPBlock_BICS_v4::program_compensation() {
  if (consume_change(kTunables)) write_tunables();
  if (consume_change(kMapFormats)) write_map_formats();
  if (consume_change(kTableAddresses)) write_table_addresses();
  if (consume_change(kGains)) write_gains();
}

void UPBlock_BICS_v4::write_tunables() {
  constexpr u32 kOne = 1 << 24;
  stream.write(TunablesA::offset, tunables_[0]);
  stream.write(TunablesB::offset, tunables_[1]);
  for (u32 i = 0; i < 3; ++i) {
    const u32 scale = to_fixed_point(params_->channel_scale[i] + 0x1p-25, 24, 26);
    stream.write(ChannelScale{scale ? scale : kOne}, 4 * i);
  }
  stream.write(TunablesC::offset, tunables_[2]);
}

void UPBlock_BICS_v4::write_map_formats() {
  stream.write(Format{0});
  stream.write(PanelDimensions(pipe.height, pipe.width));
  for (u32 i = 0; i < 3; ++i) {
    const BicSubsampling scale = current_->scales[i];
    ChannelFormat format;
    format.x_exponent = scale.x_exponent();
    format.y_exponent = scale.y_exponent();
    format.has_no_half_row = 1;
    format.sample_bits = params_->sample_bits;
    format.fraction_bits = params_->extra_fraction_bits;
    stream.write(format, 4 * i);
    formats_[i] = format.word;
    stream.write(TableGeometry(bic_sample_row_count(pipe.height, scale.y),
                               bic_sample_column_count(pipe.width, scale.x)),
                 4 * i);
  }
}

void UPBlock_BICS_v4::write_table_addresses() {
  for (u32 i = 0; i < 3; ++i) {
    const BicData::Channel& channel = current_->channels[i];
    stream.write(MapTableAddress{static_cast<u32>(channel.entries.device_address())}, 4 * i);
    stream.write(MapTableSize{channel.entries_size}, 4 * i);
    stream.write(DataAddress{static_cast<u32>(channel.data.device_address())}, 4 * i);
    stream.write(DataSize{channel.data_size}, 4 * i);
  }
  is_current_in_use_ = true;
}

void UPBlock_BICS_v4::write_gains() {
  for (u32 i = 0; i < 3; ++i) stream.write(Headroom{headroom_[i] & 0x1FF'FFFF}, 4 * i);
  stream.write(ExposureTableShift{levels_.light_shift});
  stream.write(BrightnessRelativeToMaximum{to_fixed_point(levels_.relative_level, 18, 20)});
  const u32 shift = levels_.light_shift;
  if (std::exchange(written_.exposure_shift, shift) != shift) write_exposure_tables(shift);
}

void UPBlock_BICS_v4::write_exposure_tables(u32 shift) {
  std::array<u32, kExposureTableSize> table;
  for (u32 i = 0; i < 3; ++i) {
    for (u32 k = 0; k < table.size(); ++k) {
      const float level = static_cast<float>(k << shift) / 128;
      table[k] =
          static_cast<u32>(std::floor(std::ldexp(exposure_factor(params_->exposure[i], level), 18) + 0.5f));
    }
    stream.write(kExposureTablesOffset + i * 4 * kExposureTableSize, table);
  }
}

void UPBlock_BICS_v4::update_brightness_levels(double level) {
  levels_ = BicBrightnessLevels::at(*params_, level, picture_level_);
  dirty_ |= kExposureSettings;
}

// Calculates the gains, which make subpixels brighter. To leave room for this, the whole picture is dimmed by the gain
// of the most worn subpixel.
void UPBlock_BICS_v4::update_gains() {
  update_brightness_levels(level_ / 65536.0);
  BicExposure::Weights weights;
  for (u32 i = 0; i < weights.size(); ++i) weights[i] = bis_weight(*params_, levels_, i);
  exposure_.set_weights(weights);
  const double factor = exposure_factor(params_->gains, levels_.relative_level);
  const double rest = 1 / (*std::ranges::max_element(ageing_) * factor + 1);
  gains_.fill(static_cast<u32>(std::floor(std::ldexp(factor * rest, 24) + 0.5)));
  headroom_.fill(static_cast<u32>(std::floor(std::ldexp(rest, 24) + 0.5)));
  dirty_ |= kGains;
  if (control_ & 3) pipe.request_kpe();
}

void UPBlock_BICS_v4::program_tables() {
  current_->validate(kUncompressedRunIntervals);
  update_gains();
  dirty_ |= kTableAddresses | kMapFormats | kTunables;
  is_adopting_ = true;
  pipe.request_kpe();
}

void UPBlock_BICS_v4::set_level(u32 level) {
  if (level == level_) return;
  record_exposure();  // the time until now counts with the old level
  level_ = level;
  dirty_ |= kBrightnessLevel;
  update_gains();
}

// Sets the average brightness of the picture. The statistics depend on it, because the panel reduces the light of each
// pixel in bright pictures. The next frame writes the new value to the hardware.
void UPBlock_BICS_v4::set_average_picture_level(double level) {
  if (!is_powered_ || std::exchange(picture_level_, level) == level) return;
  update_brightness_levels(level_ / 65536.0);
}

// --- Memory traffic and partial updates of the panel -----------------------------------------------------------------

void UPBlock_BICS_v4::accumulate_stats(std::span<const float, 129>, float* first, float* second,
                                       bool accumulate) const {
  constexpr float kPerPixel = 3.375f;  // memory traffic for each pixel in bytes
  const float line = is_powered_ ? static_cast<float>(pipe.width + pipe.width % 2) * kPerPixel : 0;
  for (float* const total : {first, second}) *total = (accumulate ? *total : 0) + line;
}

bool UPBlock_BICS_v4::is_ready(ActiveRegion&) {
  if (is_adopting_ || (current_ && current_->is_initialised && !current_->is_valid)) return false;
  const Control control{control_};
  const bool counts = control.counts || dirty_ & kCaptureAddresses;
  // To switch the compensation on or off, a frame for the whole panel is needed.
  if (control.compensates != can_compensate()) return false;
  if (control.compensates && dirty_ & (kGains | kTableAddresses | kMapFormats | kTunables)) return false;
  return !(counts && dirty_ & (kTemperatures | kStatisticsSettings | kBrightnessLevel | kCaptureAddresses));
}

GXVStatus UPBlock_BICS_v4::program_active_region(const ActiveRegion& region) {
  if (!current_) return GXV_OK;
  const u32 first_row = static_cast<u32>(region.margin.y), rows = region.margin.height;
  for (u32 i = 0; i < 3; ++i) {
    const u32 across = bic_sample_column_count(pipe.width, current_->scales[i].x);
    const auto [first, entries, count] = find_map_rows(ChannelFormat{formats_[i]}, across, first_row, rows);
    stream.write(UpdatedEntriesOffset{first}, 4 * i);
    stream.write(UpdatedEntriesSize{entries}, 4 * i);
    stream.write(RowDimensions(count, across), 4 * i);
  }
  return GXV_OK;
}

}  // namespace GXV
