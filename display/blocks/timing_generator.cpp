#include "display/blocks/timing_generator.h"

#include <algorithm>

#include "display/library/log.h"
#include "display/library/wait.h"
#include "display/platform/gxv_boot_args.h"

namespace GXV {
namespace {
union Control {
  static constexpr u32 offset = 0x48024;
  u32 word = 0;
  Bit32<14> takes_timings;  // writing 1 makes the hardware apply the timings
  Bit32<15> takes_changes;
  Bit32<17> reserved;
  Bit32<29> is_powered;
  Bit32<30> runs;
  Bit32<31> enabled;
};
constexpr u32 kInitialControlValue = 1 << 17, kStrobeBits = 3 << 14;

// The upper half of these four registers contains the vertical value, the lower half the horizontal one.
using ActiveSize = HalfwordPairRegister<0x4802C>;
using FrontPorch = HalfwordPairRegister<0x48030>;
using SyncWidth = HalfwordPairRegister<0x48034>;
using BackPorch = HalfwordPairRegister<0x48038>;

using HostControl = WordRegister<0x48000>;
using ComponentOrder = WordRegister<0x48028>;
using BackgroundBlue = WordRegister<0x480C0>;
using BackgroundGreen = WordRegister<0x480BC>;
using BackgroundRed = WordRegister<0x480B8>;
using BackgroundColourMode = WordRegister<0x480C4>;
using TeLine = WordRegister<0x48050>;  // the line at which the panel sends its tearing-effect signal
constexpr u32 kColourOffsetsRegister = 0x480AC;
using Subframes = WordRegister<0x48828>;
union TeControl {
  static constexpr u32 offset = 0x4882C;
  u32 word = 0;
  Field32<0, 3> runs;
  Bit32<6> by_software;
};
union TeStatus {
  static constexpr u32 offset = 0x48830;
  u32 word = 0;
  Bit32<0> is_idle;
};

using ActiveRegionSize = HalfwordPairRegister<0x48840>;
using ActiveRegionFrontPorch = WordRegister<0x48844>;
using ActiveRegionSyncWidth = WordRegister<0x48848>;
using ActiveRegionBackPorch = WordRegister<0x4884C>;
using ActiveRegionEnable = WordRegister<0x48860>;
using ActiveRegionOrigin = HalfwordPairRegister<0x48864>;
using MappedRegionSize = HalfwordPairRegister<0x48868>;
}  // namespace

bool UPBlock_VFTG_v1::did_boot() {
  control_ = kInitialControlValue;
  needs_timings_ = true;
  is_running_ = read_running_timings(timings_);
  if (is_running_) control_ = stream.read<Control>().word & ~kStrobeBits;
  return true;
}

bool UPBlock_VFTG_v1::read_running_timings(DisplayTimings& timings) const {
  if (!stream.read<TeControl>().runs) return false;
  const auto active = stream.read<ActiveSize>();
  const auto before = stream.read<BackPorch>();
  const auto after = stream.read<FrontPorch>();
  const auto sync = stream.read<SyncWidth>();
  timings = {{active.low, before.low, after.low, sync.low},
             {active.high, before.high, after.high, sync.high},
             DisplayTimings::kRunning};
  return true;
}

bool UPBlock_VFTG_v1::get_default_timings(DisplayTimings& timings) const {
  if (panel_) {
    timings = {{panel_->width, 8, panel_->blank_width, 8},
               {panel_->height, 8, panel_->blank_height, 1},
               DisplayTimings::kBuiltIn};
    return true;
  }
  std::array<u32, 8> words{};
  const bool is_there = pipe.read_node_u32_array("display-timing-info", words);
  timings = {{words[0], words[1], words[2], words[3]},
             {words[4], words[5], words[6], words[7]},
             is_there ? DisplayTimings::kConfiguration : DisplayTimings::kNone};
  return is_there;
}

bool UPBlock_VFTG_v1::get_active_size(u32* width, u32* height) const {
  DisplayTimings timings = timings_;
  const bool is_known = timings.horizontal.active && timings.vertical.active;
  const bool is_read = !is_known && read_running_timings(timings);
  const bool is_found = is_known || is_read || get_default_timings(timings);
  if (width) *width = timings.horizontal.active;
  if (height) *height = timings.vertical.active;
  return is_read || (is_found && is_running_);
}

bool UPBlock_VFTG_v1::find_timings() {
  const bool is_fresh = pipe.system_type == kSystemWithoutBootSettings;
  if (pipe.is_headless || (is_running_ && !is_fresh)) return true;
  if (!timings_.horizontal.active || is_fresh) {
    if (!get_default_timings(timings_)) {
      log_error("GXV %s: timings not set, none found in EDT / tunables\n", "did_power_on");
      return false;
    }
    log_error("GXV %s: timings not set; reading 'display-timing-info' from origin %u\n", "did_power_on",
              timings_.source);
  }
  needs_timings_ = true;
  pipe.request_kpe();
  return true;
}

void UPBlock_VFTG_v1::use_tearing_effect_signal() {
  if (std::exchange(has_panel_signal_, true)) return;
  te_control_ = is_running_ ? (stream.read<TeControl>().word & ~0x37Fu) | 0x111 : 0x111;
  stream.writeDirect(TeControl{te_control_});
  te_line_ = static_cast<u16>(stream.read<TeLine>().word);
}

bool UPBlock_VFTG_v1::did_power_on() {
  if (!find_timings()) return false;
  program_background_colour();
  stream.writeDirect(Subframes{active_subframes()});
  use_tearing_effect_signal();
  Control control{control_};
  control.is_powered = 1;
  control_ = control.word;
  if (is_running_) control.takes_changes = 1;
  stream.writeDirect(control);
  stream.writeDirect(TeLine{te_line_});
  return UPBlock::did_power_on();
}

void UPBlock_VFTG_v1::will_power_off() {
  needs_timings_ = needs_background_colour_ = needs_component_order_ = needs_colour_offsets_ = true;
  stream.writeDirect(TeLine{0});
}

void UPBlock_VFTG_v1::set_timings(const DisplayTimings& timings) {
  if (is_running_) log_error("GXV WARNING: %s() called after timings were started.\n", __func__);
  timings_ = timings;
  if (timings.source == DisplayTimings::kLink) {
    timings_.horizontal.active += h_offset_;
    timings_.horizontal.front_porch -= h_offset_;
  }
  needs_timings_ = true;
  pipe.request_kpe();
}

// Writes the timings, except those of a built-in panel, which are already set by the tunables.
void UPBlock_VFTG_v1::program_timings() {
  if (!std::exchange(needs_timings_, false)) return;
  const auto& [h, v, source] = timings_;
  const bool are_set_by_tunables = panel_ && source != DisplayTimings::kLink;
  if (source != DisplayTimings::kNone && !are_set_by_tunables) {
    stream.writeDirect(SyncWidth(v.sync_width, h.sync_width));
    stream.writeDirect(FrontPorch(v.front_porch, h.front_porch));
    stream.writeDirect(ActiveSize(v.active, h.active));
    stream.writeDirect(BackPorch(v.back_porch, h.back_porch));
  }
  stream.writeDirect(Control{control_ | kStrobeBits});
  stream.writeDirect(TeControl{te_control_});
}

// Sets the colour that is shown without a picture: black, or blue during bring-up.
void UPBlock_VFTG_v1::program_background_colour() {
  constexpr u32 kBlue = 0xFFF, kNoColour = 1, kColour = 2;
  const bool is_shown = gxv_boot_args_available();
  needs_background_colour_ = false;
  stream.writeDirect(BackgroundColourMode{is_shown ? kColour : kNoColour});
  stream.writeDirect(BackgroundBlue{is_shown ? kBlue : 0});
  stream.writeDirect(BackgroundGreen{0});
  stream.writeDirect(BackgroundRed{0});
}

bool UPBlock_VFTG_v1::set_running(bool on) {
  if (std::exchange(is_running_, on) == on) return false;
  set_te(on);
  Control control{control_};
  control.enabled = on && pipe.system_type == kSecondaryDisplaySystem;
  if (on) {
    control.is_powered = 1;
    program_timings();  // with the previous control word, so that the output starts with the new timings
  }
  control_ = control.word;
  control.takes_changes = 1;
  stream.writeDirect(control);
  return true;
}

void UPBlock_VFTG_v1::wait_until_stopped() const {
  constexpr u32 kTries = 6, kPause = 5000;  // `kPause` in microseconds
  wait_for(kTries, kPause, [this] { return !stream.read<Control>().runs; });
}

void UPBlock_VFTG_v1::set_te(bool on) {
  constexpr u32 kTries = 17, kPause = 1000;  // `kPause` in microseconds
  te_control_ = (te_control_ & ~0x33Fu) | (on ? 0x111 : 0);
  stream.writeDirect(TeControl{te_control_});
  if (!on && !wait_for(kTries, kPause, [this] { return stream.read<TeStatus>().is_idle; }))
    log_error("GXV: VFTG wait for TE not idle timed out\n");
}

void UPBlock_VFTG_v1::set_mipi_mode(bool by_hardware) {
  log_error("GXV: VFTG MIPI Mode switching to %s Mode.", by_hardware ? "HW" : "SW");
  TeControl te{te_control_};
  te.by_software = !by_hardware;
  te_control_ = te.word;
  if (te.runs == 1) stream.writeDirect(te);
}

void UPBlock_VFTG_v1::write_control(u32 word) { stream.writeDirect(HostControl{word}); }

void UPBlock_VFTG_v1::set_component_order(u32 first, u32 second, u32 third) {
  constexpr u32 kMax = 3;
  const std::array fields{std::min(first, kMax), std::min(second, kMax), std::min(third, kMax)};
  if (std::exchange(component_order_, fields) == fields) return;
  needs_component_order_ = true;
  pipe.request_kpe();
}

void UPBlock_VFTG_v1::program_now() {
  if (!needs_background_colour_ && !needs_component_order_ && !needs_colour_offsets_) return;
  if (needs_background_colour_) program_background_colour();
  if (std::exchange(needs_component_order_, false))
    stream.writeDirect(
        ComponentOrder{component_order_[0] << 8 | component_order_[1] << 10 | component_order_[2] << 12});
  if (std::exchange(needs_colour_offsets_, false))
    stream.writeDirect(kColourOffsetsRegister, std::array<u32, 3>{});
  latch();
}

void UPBlock_VFTG_v1::latch() {
  Control control{control_};
  control.takes_changes = 1;
  stream.writeDirect(control);
}

GXVStatus UPBlock_VFTG_v1::program_frame(const SwapRequest&, bool) {
  program_now();
  return GXV_OK;
}

// Restricts the timings to a part of the panel. The lines keep their length. The columns beside the region become part
// of the blanking.
GXVStatus UPBlock_VFTG_v1::program_active_region(const ActiveRegion& region) {
  const Rectangle &margin = region.margin, &mapped = region.mapped;
  const u32 after = stream.read<FrontPorch>().word, before = stream.read<BackPorch>().word;
  const u32 left = static_cast<u32>(margin.x), right = timings_.horizontal.active - left - margin.width;
  const auto widen = [](u32 word, u32 columns) { return (word & 0xFFFF'0000) | ((word + columns) & 0xFFFF); };
  stream.write(ActiveRegionSize(margin.height, margin.width));
  stream.write(ActiveRegionFrontPorch{widen(after, right)});
  stream.write(ActiveRegionSyncWidth{stream.read<SyncWidth>().word});
  stream.write(ActiveRegionBackPorch{widen(before, left)});
  stream.write(ActiveRegionEnable{1});
  stream.write(ActiveRegionOrigin(static_cast<u32>(mapped.y), static_cast<u32>(mapped.x)));
  stream.write(MappedRegionSize(mapped.height, mapped.width));
  stream.write(Control{control_ | kStrobeBits});
  return GXV_OK;
}

}  // namespace GXV
