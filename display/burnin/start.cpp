// Start and power of the burn-in block
#include <cmath>

#include "display/burnin/block.h"
#include "display/burnin/registers.h"
#include "display/library/log.h"
#include "display/platform/gxv_boot_args.h"

namespace GXV {

using namespace bic_registers;

UPBlock_BICS_v4::UPBlock_BICS_v4(PipeServices& pipe) : UPBlock(pipe) {}

bool UPBlock_BICS_v4::did_boot() {
  if (memory_ && !alloc_early_buffers()) memory_.reset();
  is_powered_ = !pipe.is_headless;
  is_enabled_.reset(is_powered_);
  allows_updates_.reset(is_powered_);
  transfers_.register_handlers();
  pipe.block_data.add<&UPBlock_BICS_v4::get_aot_record_c>(bic_protocol::kScreenTime, *this);
  exposure_.init();
  second_ = _ksq_timer_us_to_ticks(1'000'000);
  skips_always_on_ = gxv_boot_arg("gxv_disable_aot_bis", false);
  control_ = stream.read<Control>().word;
  Control control{control_};
  control.counts = 0;
  if (!read_tunables() || (control.compensates && !adopt_boot_tables())) control.compensates = 0;
  if (control.compensates) adopt_boot_headroom();
  control_ = control.word;
  set_config(*params_);
  return true;
}

bool UPBlock_BICS_v4::read_tunables() {
  constexpr u32 kNone = 0x20'0020, kNeutral = 0x20;
  stream.read(TunablesC::offset, tunables_[2]);
  if (stream.read<PanelDimensions>().word != kNone) {
    stream.read(TunablesA::offset, tunables_[0]);
    stream.read(TunablesB::offset, tunables_[1]);
    return true;
  }
  tunables_[0].fill(kNeutral);
  tunables_[1].fill(kNeutral);
  log_error("GXV %s - disable BIC (no tunables)\n", "read_bic");
  return false;
}

// Continues to use the tables of the boot loader if they are in the firmware's memory.
bool UPBlock_BICS_v4::adopt_boot_tables() {
  const auto fits = [&](const IoMemory& memory, u32 address, u32 size) {
    return memory && size <= memory.size() && address == static_cast<u32>(memory.device_address());
  };
  bool is_ours = current_ && !current_->is_initialised;
  std::array<BicSubsampling, 3> scales;
  for (u32 i = 0; is_ours && i < 3; ++i) {
    BicData::Channel& channel = current_->channels[i];
    const u32 entries_size = stream.read<MapTableSize>(4 * i).word,
              data_size = stream.read<DataSize>(4 * i).word;
    is_ours = fits(channel.entries, stream.read<MapTableAddress>(4 * i).word, entries_size) &&
              fits(channel.data, stream.read<DataAddress>(4 * i).word, data_size);
    channel.entries_size = entries_size;
    channel.data_size = data_size;
    const auto format = stream.read<ChannelFormat>(4 * i);
    formats_[i] = format.word;
    scales[i] = BicSubsampling::from_exponents(format.x_exponent, format.y_exponent);
  }
  if (!is_ours) {
    log_error("GXV %s - disable BIC (config init failed)\n", "read_bic");
    return false;
  }
  current_->set_scales(scales);
  current_->validate(kUncompressedRunIntervals);
  dirty_ |= kTableAddresses;
  return true;
}

void UPBlock_BICS_v4::adopt_boot_headroom() {
  const float level =
      static_cast<float>(std::ldexp(stream.read<BrightnessRelativeToMaximum>().word & 0xF'FFFF, -18));
  const float factor = exposure_factor(params_->gains, level);
  for (u32 i = 0; i < 3; ++i) {
    headroom_[i] = stream.read<Headroom>(4 * i).word & 0x1FF'FFFF;
    ageing_[i] = headroom_[i] && factor ? (0x1p24 / headroom_[i] - 1) / factor : 0;
  }
}

UPBlock_BICS_v4::Stripe UPBlock_BICS_v4::compute_striping() const {
  const u32 width = pipe.width;
  return {{stripe_width(width, 0), stripe_width(width, 1), stripe_width(width, 2)}, pipe.height};
}

bool UPBlock_BICS_v4::alloc_early_buffers() {
  if (current_) return true;
  if (!memory_) log_error("GXV BICS %s: no MemBlockAllocator found\n", "alloc_buffers");
  const auto [widths, height] = compute_striping();
  MemBlockAllocator* const block = memory_ ? &*memory_ : nullptr;
  if (!exposure_.alloc_frame_captures(widths, height, block) ||
      !pool_.init(widths, height, params_->sample_bits, block))
    return false;
  dirty_ |= kCaptureAddresses;
  current_ = pool_.allocate();
  return static_cast<bool>(current_);
}

bool UPBlock_BICS_v4::set_processor(std::unique_ptr<BICProcessor> processor) {
  constexpr u32 kColumns = 3, kRows = 5;
  static_assert(kColumns * kRows == std::tuple_size_v<decltype(regions_)>);
  for (u32 i = 0; i < regions_.size(); ++i) {
    const u32 column = i % kColumns, row = i / kColumns;
    regions_[i] = {pipe.width * column / kColumns, pipe.height * row / kRows,
                   pipe.width * (column + 1) / kColumns - 1, pipe.height * (row + 1) / kRows - 1};
  }
  processor_ = std::move(processor);
  if (processor_) processor_->set_regions(regions_);
  return static_cast<bool>(processor_);
}

bool UPBlock_BICS_v4::alloc_late_buffers() {
  if (!processor_) return true;
  const auto [widths, height] = compute_striping();
  const BicConfig config{
      .width = pipe.width,
      .height = height,
      .widths = widths,
      .heights = {height, height, height},
      .raw_intervals = {kUncompressedRunIntervals.native, kUncompressedRunIntervals.coarse}};
  const char* failure = nullptr;
  if (!processor_->setup(*params_, config))
    failure = "bgp->setup failed";
  else if (exposure_.alloc_main_exposure_sums(BICProcessor::supports_depth(32)) != GXV_OK)
    failure = "accum_alloc failed";
  if (!failure) return true;
  log_error("%s", failure);
  log_error("GXV BICS %s: bgp_setup failed\n", __func__);
  return false;
}

void UPBlock_BICS_v4::set_config(const BicParams& params) {
  params_ = &params;
  if (processor_) processor_->set_params(params);
  wear_by_heat_ = bic_wear_by_temperature_table(params);
  highest_brightness_ = 0;
  written_ = {};
  update_gains();
  dirty_ |= kTemperatures | kStatisticsSettings | kBrightnessLevel;
}

// --- Power -----------------------------------------------------------------------------------------------------------

bool UPBlock_BICS_v4::did_power_on() {
  is_powered_ = !pipe.is_headless;
  if (is_powered_) screen_time_.start();
  dirty_ |= kReadOutTiming;
  return UPBlock::did_power_on();
}

void UPBlock_BICS_v4::did_stop() {
  record_exposure(true);
  // 0 ends the measurement of the wear. It must continue in always-on mode, because the panel keeps its picture.
  if (!pipe.properties.get(RuntimeProperty::enableAOT)) accounted_until_ = 0;
  Control control{control_};
  control.compensates = control.counts = 0;
  stream.write(control);
}

void UPBlock_BICS_v4::will_power_off() {
  constexpr u32 kOff = 0xC;
  // In always-on mode the panel keeps its picture, so it still counts as switched on.
  if (!pipe.properties.get(RuntimeProperty::enableAOT)) screen_time_.stop();
  publish_screen_time();
  control_ = kOff;
  is_adopting_ = is_current_in_use_ = false;
  is_powered_ = false;
  // The hardware is off, so it no longer reads the parked tables.
  retired_ = nullptr;
  retired_until_ = 0;
}

void UPBlock_BICS_v4::mark_all_registers_dirty() {
  dirty_ |= kGains | kTableAddresses | kMapFormats | kTunables | kTemperatures | kStatisticsSettings |
            kBrightnessLevel | kExposureSettings | kControlWord;
  if (current_) dirty_ |= kCaptureAddresses;
  written_ = {};
  UPBlock::mark_all_registers_dirty();
}

}  // namespace GXV
