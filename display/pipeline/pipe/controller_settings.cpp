#include "display/pipeline/pipe/controller_settings.h"

#include "display/library/log.h"
#include "display/platform/gxv_boot_args.h"
#include "display/registry/publications.h"
#include "kernel/time/timer.h"

namespace GXV {
namespace {
constexpr u32 kMaxGray = 255;

using DefaultGrayControl = WordRegister<0x80DC>;
using EventMask = WordRegister<0x8680>;
using ControllerCommand = WordRegister<0x80E4>;
union ControllerOptions {
  static constexpr u32 offset = 0x8030;
  u32 word = 0;
  Bit32<5> stops_at_decompression_failures;
  Bit32<6> takes_boot_arguments;
};
}  // namespace

ControllerSettings::ControllerSettings(PipeServices& pipe, const Blocks& blocks, const RunMode& mode)
    : pipe_(pipe),
      blocks_(blocks),
      mode_(mode),
      reports_events_(pipe.properties, *this, false),
      events_(pipe.properties, 0),
      has_default_gray_(pipe.properties, *this, true),
      default_gray_(pipe.properties, *this, kMaxGray) {}

// Reads the durations that the display's controller needs. The duration of a frame depends on the panel; the delays of
// the link and of the engine that writes registers depend on the board.
bool ControllerSettings::init_m3_timing_params() {
  times_.are_valid = pipe_.read_node_u32_array("swmpr-t-nclks", {&times_.link, 1}) &&
                     pipe_.read_node_u32_array("frame-duration-nclks", {&times_.frame, 1});
  if (!times_.are_valid) return false;
  publish_dictionary("M3TimingParameters", {{"frame-duration-nclks", times_.frame},
                                            {"piodma-t-nclks", times_.engine},
                                            {"swmpr-t-nclks", times_.link}});
  return true;
}

bool ControllerSettings::fill_frame_periods(FrameTiming* timing) const {
  if (!times_.are_valid) return false;
  // The first value is the frame period as a fraction of a second, with 32 fractional bits.
  if (timing) *timing = {(_ksq_timer_ticks_to_us(times_.frame) << 32) / 1'000'000, times_.frame, 0, 0, 0, 0};
  return true;
}

GXVStatus ControllerSettings::program_M3_SW_regs() {
  if (!times_.are_valid && !init_m3_timing_params()) {
    log_error("%s: init_m3_timing_params failed\n",
              "virtual GXVStatus GXV::UPPipePYX_Vx10::program_M3_SW_regs(GXV::VelkoRegisterStream *)");
    return GXV_REFUSED;
  }
  const struct {
    u32 offset, value;
  } words[] = {{0x8000, 7},
               {0x8014, 10},
               {0x8018, 12},
               {0x801C, 16},
               {0x8020, 24},
               {0x8024, 30},
               {0x8008, times_.engine},
               {0x800C, times_.link},
               {0x8004, times_.frame},
               {0x8010, 0},
               {0x8028, pipe_.panel->generation == 2},
               {0x802C, 6}};
  for (const auto& [offset, value] : words) pipe_.stream.writeWordDirect(offset, value);
  apt_default_gray_changed();
  apt_events_changed();
  write_ctrl_cmd(0, false, 0, 0);
  ControllerOptions options{gxv_boot_arg("gxv_panic_m3_err_detect", 0)};
  options.takes_boot_arguments = gxv_boot_args_available();
  options.stops_at_decompression_failures =
      gxv_boot_args_available() && blocks_.faults.stops_at_decompression_failures();
  pipe_.stream.writeDirect(options);
  blocks_.panel_settings.program();
  return GXV_OK;
}

void ControllerSettings::write_ctrl_cmd(u8 first, bool second, u16 third, u8 fourth) {
  constexpr u32 kAlways = 0xC;
  pipe_.stream.writeDirect(
      ControllerCommand{kAlways | first | u32{second} << 1 | u32{third} << 8 | u32{fourth} << 24});
}

// In mode `off` the pipe has no power, so its registers are not accessible. The settings are written when the
// controller starts.
GXVStatus ControllerSettings::on_property_changed(RuntimeProperty id, bool) {
  if (id == RuntimeProperty::aptDefaultGrayValue)
    apt_default_gray_value_changed();
  else if (mode_ == RunMode::off)
    return GXV_OK;
  else if (id == RuntimeProperty::enableAPTDefaultGray)
    apt_default_gray_changed();
  else
    apt_events_changed();
  return GXV_OK;
}

void ControllerSettings::apt_events_changed() {
  pipe_.stream.writeDirect(EventMask{kRequiredEventMask | (reports_events_ ? events_ : 0)});
}

// While the controller uses the default grey value, the histogram of the picture is not needed.
void ControllerSettings::apt_default_gray_changed() {
  constexpr u32 kAlways = 0x8000, kEnabled = 0x400'0000;
  UPBlock_CDFD_v1& histogram = blocks_.histogram;
  if (has_default_gray_) pipe_.stream.writeDirect(DefaultGrayControl{kAlways | kEnabled});
  if (!has_default_gray_ || histogram.is_histogram_requested()) {
    histogram.request_histogram(!has_default_gray_ && histogram.stats_available());
    histogram.configure_hw();
  }
  if (!has_default_gray_) pipe_.stream.writeDirect(DefaultGrayControl{kAlways});
}

void ControllerSettings::apt_default_gray_value_changed() {
  if (default_gray_ <= kMaxGray) return;
  log_error("%s: value is greater than 255: %u\n", "apt_default_gray_value_changed", +default_gray_);
  default_gray_.reset(kMaxGray);
}

}  // namespace GXV
