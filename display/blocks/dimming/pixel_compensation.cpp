#include "display/blocks/dimming/pixel_compensation.h"

#include <algorithm>

#include "display/blocks/block_trace.h"
#include "display/library/boot_arg.h"
#include "display/library/log.h"

namespace GXV {
namespace {
using Control = FigureRegister<CompensationRegisters::kControl>;
union Status {
  static constexpr u32 offset = 0xB0008;
  u32 word = 0;
  Bit32<0> is_working;
};
using ClockGate = FigureRegister<0xB000C>;
using Dimming = FigureRegister<0xB001C>;
using Gain = FigureRegister<0xB0020>;
using ModulationGain = FigureRegister<0xB0024>;
using Contrast = FigureRegister<0xB002C>;
union AppliedDimming {
  static constexpr u32 offset = 0xB0030;
  u32 word = 0;
  Field32<2, 18> ratio;
};
union Transition {
  static constexpr u32 offset = 0xB0034;
  u32 word = 0;
  Bit32<0> is_done;
};
union Reset {
  static constexpr u32 offset = 0xB0118;
  u32 word = 0;
  Bit32<0> is_under_way;
};
using Hold = FigureRegister<0xB3C00>;
using FrameCounter = FigureRegister<0xB3C04>;

constexpr struct {
  u32 offset, value;
} kAfterReset[] = {{0xB011C, ~0u}, {0xB0120, 0}, {0xB012C, ~0u}, {0xB0130, 0}, {0xB0100, 2048}, {0xB0104, 0}};

constexpr u32 kEnabled = 1, kNoSize = 0x20'0020;

// Of each kind, from the first one on. On others it does not know where a part of the picture lies.
constexpr struct Panel {
  u32 width, height, control;
} kPanels[] = {{368, 448, 0x1E}, {324, 394, 0x1E}, {352, 430, 0x1E}, {396, 484, 0x1E},
               {352, 430, 0x5E}, {396, 484, 0x5E}, {502, 410, 0x5E}};
const Panel& panel_of(const PipeServices& pipe) { return kPanels[pipe.panel - 1]; }
}  // namespace

// --- Start, and power -----------------------------------------------------------------------------------------------

bool UPBlock_PCC_v1::did_boot() {
  const bool is_allowed = !gxv_boot_arg("gxv_pcc_disable", 0);
  is_enabled_by_host_.reset(is_allowed && is_active());
  has_contrast_.reset(is_allowed && is_active());
  has_dark_enhancer_.reset(is_allowed && is_active());
  may_modulate_.reset(is_allowed && is_supported());
  registers_.capture(stream);
  registers_[CompensationRegisters::kControl] = panel_of(pipe).control;
  will_power_off();
  if (registers_[CompensationRegisters::kPanelSize] == kNoSize) {
    changes_.is_unused = 1;
    changes_.registers = 0;
  }
  pipe.block_data.add<&UPBlock_PCC_v1::get_config, &UPBlock_PCC_v1::set_config>(20, *this);
  return true;
}

void UPBlock_PCC_v1::will_power_off() {
  changes_.registers = changes_.modulation = changes_.gain = changes_.dimming = changes_.contrast = 1;
}

bool UPBlock_PCC_v1::did_power_on() {
  is_enabled_ = false;
  may_power_up_ = true;
  if (!want_enabled()) update(false);
  return UPBlock::did_power_on();
}

bool UPBlock_PCC_v1::soft_reset() {
  constexpr u32 kTries = 17, kPause = 42;  // microseconds
  stream.write_direct(Reset{1});
  for (u32 i = 0; stream.read<Reset>().is_under_way; ++i) {
    if (i == kTries) {
      log_error("%s: SoftReset timed out\n",
                "bool GXV::UPBlock_PCC_v1::soft_reset(GXV::VelkoRegisterStream *)");
      return false;
    }
    _ksq_delay_ticks(kPause);
  }
  return true;
}

bool UPBlock_PCC_v1::did_program_static() {
  constexpr u32 kRuns = 0x2000'0000;
  if (pipe.system_type != kSecondarySystem && !soft_reset()) return false;
  for (const auto& [offset, value] : kAfterReset) stream.write(offset, {&value, 1});
  if (changes_.registers && !changes_.is_unused) restore_registers();
  stream.write(ClockGate{kRuns});
  write_control(false);
  update_controls();
  return true;
}

void UPBlock_PCC_v1::did_stop() {
  if (is_active())
    static_cast<void>(set_mcpu_power(
        false, "virtual void GXV::UPBlock_PCC_v1::did_black_frame(GXV::VelkoRegisterStream *)"));
  stream.write_direct(Control{0});
  stream.write_direct(Status{0});
  registers_[CompensationRegisters::kControl] &= ~kEnabled;
  is_enabled_ = false;
}

GXVStatus UPBlock_PCC_v1::set_mcpu_power(bool on, const char* caller) {
  if (is_powered_ == on) return GXV_OK;
  const GXVStatus status = processor_.set_power(on);
  if (status == GXV_OK)
    is_powered_ = on;
  else
    log_error("%s: set_mcpu_power failed with 0x%x\n", caller, static_cast<u32>(status));
  return status;
}

void UPBlock_PCC_v1::write_control(bool on) {
  u32& control = registers_[CompensationRegisters::kControl];
  control = (control & ~kEnabled) | (on ? kEnabled : 0);
  stream.write(Control{control});
  is_enabled_ = on;
}

void UPBlock_PCC_v1::restore_registers() {
  registers_.restore(stream);
  changes_.registers = 0;
  is_luma_active_ = false;
}

// --- Frames ---------------------------------------------------------------------------------------------------------

GXVStatus UPBlock_PCC_v1::program_swap(const SwapRequest& request, const Surfaces& shown,
                                       bool is_passthrough) {
  if (!is_active()) return GXV_OK;
  const bool on = want_enabled();
  if (on) choose_modulation(shown, is_passthrough);
  const bool has_changes = on ? changes_.word != 0 : changes_.registers != 0;
  if (!has_changes && !luma_ && !needs_full_program && is_enabled_ == on && is_powered_ == on) return GXV_OK;

  const BlockTrace traced(TracedBlock::pixel_compensation, request);
  changes_.is_unused = 0;
  if (changes_.registers)
    restore_registers();
  else
    program_luma_curve();
  if (on) update_controls();
  if (const GXVStatus status = follow_host(on); status != GXV_OK) return status;
  if (std::exchange(needs_full_program, false)) stream.write(Hold{held});
  return GXV_OK;
}

// The hardware works only while its processor runs, so they go on and off in different frames.
GXVStatus UPBlock_PCC_v1::follow_host(bool on) {
  if (is_powered_ && is_enabled_ != on) {
    write_control(on);
    if (!on) pipe.request_kpe();
    return GXV_OK;
  }
  if (is_powered_ == on || (on && !may_power_up_)) return GXV_OK;
  const bool is_working = !on && stream.read<Status>().is_working;
  if (!is_working && set_mcpu_power(on, "program_swap") != GXV_OK) return GXV_REFUSED;
  if (is_working || on) pipe.request_kpe();
  return GXV_OK;
}

void UPBlock_PCC_v1::choose_modulation(const Surfaces& shown, bool is_passthrough) {
  enum : u32 { kOn = 1, kByPicture = 2 };
  if (!can_modulate()) return;
  const bool is_video = wants_modulation_ && shown.has_video && !shown.has_graphics;
  const bool on =
      !is_passthrough && (forced_modulation_ == kOn || (forced_modulation_ == kByPicture && is_video));
  if (std::exchange(is_modulating_, on) != on) changes_.modulation = 1;
}

void UPBlock_PCC_v1::update_controls() {
  constexpr u32 kGainOne = PCCConfigRecord::kGainOne, kMost = 0xFFFF;
  if (changes_.gain && !is_gain_locked()) {
    stream.write(Gain{static_cast<u32>(std::clamp(gain_ * kGainOne, float{kGainOne}, float{kMost}))});
    changes_.gain = 0;
  }
  if (changes_.contrast) {
    const u32 strength =
        enhances_contrast() ? static_cast<u32>(u64{contrast_} * (kMost - kGainOne) >> 16) : 0;
    stream.write(Contrast{(strength + kGainOne) & kMost});
  }
  if (changes_.modulation) stream.write(ModulationGain{is_modulating_ ? modulation_gain_ : kGainOne});
  if (changes_.dimming) stream.write(Dimming{(dim_ratio_ & 0x1'FFFF) * 4});
  changes_.contrast = changes_.modulation = changes_.dimming = 0;
}

bool UPBlock_PCC_v1::is_ready(ActiveRegion&) {
  if (!is_active()) return true;
  if (is_enabled_ != is_enabled_by_host_) return false;
  const Panel& panel = panel_of(pipe);
  const bool is_known = pipe.width == panel.width && pipe.height == panel.height;
  return !is_enabled_ ||
         (is_known && !changes_.registers && !changes_.is_unused &&
          !(changes_.modulation && can_modulate()) && !(changes_.contrast && enhances_contrast()));
}

u32 UPBlock_PCC_v1::read_status() { return stream.read<FrameCounter>().word; }

// --- Bright surroundings --------------------------------------------------------------------------------------------

void UPBlock_PCC_v1::use_luma_curve() {
  if (!luma_) luma_ = std::make_unique<Luma>();
  build_luma_curve();
}

void UPBlock_PCC_v1::build_luma_curve() {
  const float gamma = static_cast<float>(pipe.properties.get(RuntimeProperty::pccLumaGammaFactor)) / kOne;
  if (gamma == 0 || gamma == luma_->gamma) return;
  *luma_ = {luma_curve(gamma), gamma};
  changes_.luma_curve = 1;
}

void UPBlock_PCC_v1::program_luma_curve() {
  if (!luma_) return;
  if (luma_->gamma == 0) build_luma_curve();
  if (luma_->gamma == 0) return;
  const bool is_bright = pipe.properties.get(RuntimeProperty::pdcCutoffLux) <
                         pipe.properties.get(RuntimeProperty::ambientBrightness);
  if (is_bright == is_luma_active_ && !(is_bright && changes_.luma_curve)) return;
  stream.write(CompensationRegisters::kLuma,
               is_bright ? std::span<const u32>(luma_->curve).first(CompensationRegisters::kLumaWords)
                         : registers_.luma());
  is_luma_active_ = is_bright;
  if (is_bright) changes_.luma_curve = 0;
}

// --- The light behind the panel -------------------------------------------------------------------------------------

void UPBlock_PCC_v1::set_panel_size(u32 width, u32 height) {
  registers_[CompensationRegisters::kPanelSize] = width | height << 16;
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
    if (!want_enabled()) return update(false);
  }
  pipe.request_kpe();
}

void UPBlock_PCC_v1::update(bool from_hardware) {
  if (!is_supported() || !has_dim_) return;
  const u32 value = from_hardware ? u32{stream.read<AppliedDimming>().ratio} : dim_ratio_;
  is_changing_ =
      is_modulating_ || (is_changing_ && (!stream.read<Transition>().is_done || value != dim_ratio_));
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

GXVStatus UPBlock_PCC_v1::property_changed(RuntimeProperty id, bool is_new) {
  if (!is_new) return GXV_OK;
  switch (id) {
    case RuntimeProperty::enablePCC: changes_.contrast = changes_.modulation = 1; return enable_changed();
    case RuntimeProperty::enablePCCTrevane:
    case RuntimeProperty::requestPixelBacklightModulation:
    case RuntimeProperty::pixelBacklightModulationForceState: changes_.modulation = 1; break;
    case RuntimeProperty::pccLumaGammaFactor: use_luma_curve(); break;
    default: changes_.contrast = 1;
  }
  pipe.request_kpe();
  return GXV_OK;
}

GXVStatus UPBlock_PCC_v1::get_config(PCCConfigRecord& record) {
  record = {.version = PCCConfigRecord::kVersion};
  registers_.fill(record);
  record.modulation_gain = static_cast<u16>(modulation_gain_);
  record.gain = static_cast<u16>(std::min(gain_ * PCCConfigRecord::kGainOne, 65535.0f));
  return GXV_OK;
}

GXVStatus UPBlock_PCC_v1::set_config(const PCCConfigRecord& record) {
  if (record.version != PCCConfigRecord::kVersion) return GXV_INVALID;
  registers_.apply(record);
  modulation_gain_ = std::max<u32>(record.modulation_gain, PCCConfigRecord::kGainOne);
  gain_ = static_cast<float>(record.gain) / PCCConfigRecord::kGainOne;
  changes_.registers = changes_.modulation = changes_.gain = 1;
  return GXV_OK;
}

}  // namespace GXV
