#include "display/blocks/dimming/pixel_compensation.h"

#include <algorithm>

#include "display/blocks/block_trace.h"
#include "display/library/log.h"

namespace GXV {

using namespace compensation_registers;

GXVStatus UPBlock_PCC_v1::program_swap(const SwapRequest& request, const SurfaceKinds& shown,
                                       bool is_passthrough) {
  const BlockTrace traced(TracedBlock::pixel_compensation, request);
  if (!is_active()) return GXV_OK;
  const bool on = want_enabled();
  if (on) select_backlight_modulation(shown, is_passthrough);
  const bool has_changes = on ? changes_.word != 0 : changes_.registers != 0;
  if (!has_changes && !luma_ && !needs_full_program && is_enabled() == on && is_powered() == on)
    return GXV_OK;

  changes_.is_unused = 0;
  const bool restores = changes_.registers;
  if (restores) restore_registers();
  program_luma_curve();
  if (on) update_controls();
  if (restores && on && is_powered()) processor_.run();
  if (const GXVStatus status = update_enabled_state(on); status != GXV_OK) return status;
  if (std::exchange(needs_full_program, false)) stream.write(CounterHoldControl{held});
  return GXV_OK;
}

// Enables or disables the compensation as the host has set it. The block only works while its processor has power, so
// the processor and the block are switched in different frames.
GXVStatus UPBlock_PCC_v1::update_enabled_state(bool on) {
  if (is_powered() && is_enabled() != on) {
    write_control(on);
    if (!on) pipe.request_kpe();
    return GXV_OK;
  }
  if (is_powered() == on || (on && !may_power_up_)) return GXV_OK;
  const bool is_working = !on && stream.read<Status>().is_working;
  if (!is_working && set_mcpu_power(on, "program_swap") != GXV_OK) return GXV_ERROR;
  if (is_working || on) pipe.request_kpe();
  return GXV_OK;
}

void UPBlock_PCC_v1::select_backlight_modulation(const SurfaceKinds& shown, bool is_passthrough) {
  enum : u32 { kOn = 1, kByPicture = 2 };
  const bool is_video = is_modulation_requested_ && shown.has_video && !shown.has_graphics;
  const bool on = can_modulate_backlight() && !is_passthrough &&
                  (forced_modulation_ == kOn || (forced_modulation_ == kByPicture && is_video));
  if (std::exchange(is_modulating_, on) != on) changes_.modulation = 1;
}

void UPBlock_PCC_v1::update_controls() {
  constexpr u32 kUnityGain = PCCConfigRecord::kUnityGain, kMax = 0xFFFF;
  if (changes_.gain && !is_gain_locked()) {
    stream.write(Gain{static_cast<u32>(std::clamp(gain_ * kUnityGain, float{kUnityGain}, float{kMax}))});
    changes_.gain = 0;
  }
  if (changes_.contrast) {
    const u32 strength =
        enhances_contrast() ? static_cast<u32>(u64{contrast_} * (kMax - kUnityGain) >> 16) : 0;
    stream.write(Contrast{(strength + kUnityGain) & kMax});
  }
  if (changes_.modulation) stream.write(ModulationGain{is_modulating_ ? modulation_gain_ : kUnityGain});
  if (changes_.dimming) stream.write(Dimming{(dim_ratio_ & 0x1'FFFF) * 4});
  changes_.contrast = changes_.modulation = changes_.dimming = 0;
}

// Returns whether a partial update is possible. While the compensation is enabled, the panel must have the usual size
// for its type, because the position of the updated region is not known for other sizes.
bool UPBlock_PCC_v1::is_ready(ActiveRegion&) {
  if (!is_active()) return true;
  if (is_enabled() != is_enabled_by_host_) return false;
  const bool is_known = pipe.width == pipe.panel->width && pipe.height == pipe.panel->height;
  return !is_enabled() ||
         (is_known && !changes_.registers && !changes_.is_unused &&
          !(changes_.modulation && can_modulate_backlight()) && !(changes_.contrast && enhances_contrast()));
}

u32 UPBlock_PCC_v1::read_status() { return stream.read<FrameCounter>().word; }

// --- Dark surroundings ----------------------------------------------------------------------------------------------

void UPBlock_PCC_v1::enable_luma_curve() {
  if (!luma_) luma_ = std::make_unique<Luma>();
  build_luma_curve();
}

void UPBlock_PCC_v1::build_luma_curve() {
  const float gamma =
      static_cast<float>(pipe.properties.get(RuntimeProperty::pccLumaGammaFactor)) / kFixedPointOne;
  if (gamma == 0 || gamma == luma_->gamma) return;
  *luma_ = {luma_curve(gamma), gamma};
  changes_.luma_curve = 1;
}

void UPBlock_PCC_v1::program_luma_curve() {
  if (!luma_) return;
  if (luma_->gamma == 0) build_luma_curve();
  if (luma_->gamma == 0) return;
  const bool is_dark = pipe.properties.get(RuntimeProperty::pdcCutoffLux) >=
                       pipe.properties.get(RuntimeProperty::ambientBrightness);
  if (is_dark == is_luma_active_ && !(is_dark && changes_.luma_curve)) return;
  stream.write(CompensationRegisters::kLumaTableRegister,
               is_dark ? std::span<const u32>(luma_->curve) : registers_.luma_table());
  is_luma_active_ = is_dark;
  if (is_dark) changes_.luma_curve = 0;
}

// --- The backlight --------------------------------------------------------------------------------------------------

void UPBlock_PCC_v1::set_panel_size(u32 width, u32 height) {
  registers_[CompensationRegisters::kPanelSizeRegister] = width | height << 16;
  changes_.registers = 1;
}

void UPBlock_PCC_v1::set_gain(float dimming) {
  if (is_gain_locked() || 1 / dimming == gain_) return;
  gain_ = 1 / dimming;
  changes_.gain = 1;
  pipe.request_kpe();
}

void UPBlock_PCC_v1::set_dim(u32 backlight) {
  const u32 full = pipe.highest_brightness;
  const u32 ratio = full ? static_cast<u32>((u64{backlight} << 16) / full) : 0;
  has_dim_ = true;
  if (std::exchange(dim_ratio_, ratio) == ratio) return;
  if (!is_supported()) {
    report_dim(ratio);
  } else {
    changes_.dimming = 1;
    if (!want_enabled()) {
      update(false);
      return;
    }
  }
  pipe.request_kpe();
}

void UPBlock_PCC_v1::update(bool from_hardware) {
  if (!is_supported() || !has_dim_) return;
  const u32 value = from_hardware ? u32{stream.read<AppliedDimming>().ratio} : dim_ratio_;
  is_backlight_changing_ = is_modulating_ || (is_backlight_changing_ &&
                                              (!stream.read<Transition>().is_done || value != dim_ratio_));
  report_dim(value);
}

void UPBlock_PCC_v1::report_dim(u32 value) {
  if (std::exchange(applied_dim_, value) == value) return;
  static_cast<void>(pipe.properties.set(RuntimeProperty::pccNormBrightOut, value));
  pipe.publish("GXVTestBacklightDimValue", value);
  pipe.request_kpe();
}

// --- Settings -------------------------------------------------------------------------------------------------------

GXVStatus UPBlock_PCC_v1::enable_changed() {
  if (!is_active()) return GXV_UNSUPPORTED;
  pipe.request_kpe();
  if (is_enabled_by_host_ && !may_power_up_)
    log_error(
        "GXV: dynamic enabling of PCC is not supported on this platform, you need to power cycle display to "
        "see "
        "this change take effect\n");
  return GXV_OK;
}

GXVStatus UPBlock_PCC_v1::on_property_changed(RuntimeProperty id, bool is_new) {
  if (!is_new) return GXV_OK;
  switch (id) {
    case RuntimeProperty::enablePCC: changes_.contrast = changes_.modulation = 1; return enable_changed();
    case RuntimeProperty::enablePCCTrevane:
    case RuntimeProperty::requestPixelBacklightModulation:
    case RuntimeProperty::pixelBacklightModulationForceState: changes_.modulation = 1; break;
    case RuntimeProperty::pccLumaGammaFactor: enable_luma_curve(); break;
    default: changes_.contrast = 1;
  }
  pipe.request_kpe();
  return GXV_OK;
}

GXVStatus UPBlock_PCC_v1::get_config(PCCConfigRecord& record) {
  record = {.version = PCCConfigRecord::kVersion};
  registers_.fill_record(record);
  record.modulation_gain = static_cast<u16>(modulation_gain_);
  record.gain = static_cast<u16>(std::min(gain_ * PCCConfigRecord::kUnityGain, 65535.0f));
  return GXV_OK;
}

GXVStatus UPBlock_PCC_v1::set_config(const PCCConfigRecord& record) {
  if (record.version != PCCConfigRecord::kVersion) return GXV_INVALID;
  registers_.apply_record(record);
  modulation_gain_ = std::max<u32>(record.modulation_gain, PCCConfigRecord::kUnityGain);
  gain_ = static_cast<float>(record.gain) / PCCConfigRecord::kUnityGain;
  changes_.registers = changes_.modulation = changes_.gain = 1;
  pipe.request_kpe();
  return GXV_OK;
}

}  // namespace GXV
