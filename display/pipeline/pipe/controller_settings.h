// The settings that the display's own controller reads from its memory when it starts: delays, and which tasks it has
// besides showing frames. The host can change some of them while the controller runs.
#pragma once
#include "display/blocks/statistics/histogram.h"
#include "display/blocks/swmpr.h"
#include "display/pipeline/pipe/faults.h"
#include "display/pipeline/pipe/run_mode.h"
#include "display/protocol/host_records.h"

namespace GXV {

class ControllerSettings final : PropertyOwner {
 public:
  struct Blocks {
    UPBlock_CDFD_v1& histogram;
    UPBlock_SWMPR& panel_settings;
    const PipeFaults& faults;
  };

  ControllerSettings(PipeServices& pipe, const Blocks& blocks, const RunMode& mode);

  bool init_m3_timing_params();  // reads the durations; returns false if the board's data do not contain them
  bool fill_frame_periods(FrameTiming* timing) const;
  GXVStatus program_M3_SW_regs();  // called after the controller's memory was loaded
  void write_ctrl_cmd(u8 first, bool second, u16 third, u8 fourth);

  // Events of the controller that this core always needs.
  static constexpr u32 kBurnInEventKind = 3, kPipeEventKind = 20;
  static constexpr u32 kRequiredEventMask = 1 << kBurnInEventKind | 1 << kPipeEventKind;

 private:
  GXVStatus on_property_changed(RuntimeProperty id, bool is_new) override;
  void apt_events_changed();
  void apt_default_gray_changed();
  void apt_default_gray_value_changed();

  PipeServices& pipe_;
  const Blocks blocks_;
  const RunMode& mode_;

  struct {
    u32 engine = 42'000, link = 0, frame = 0;  // durations in clock cycles
    bool are_valid = false;
  } times_;

  Property<RuntimeProperty::enableAPTEvents> reports_events_;
  Property<RuntimeProperty::aptEventsMask> events_;
  // If the first property is set, the controller uses the grey value in the second one instead of the picture's
  // statistics.
  Property<RuntimeProperty::enableAPTDefaultGray> has_default_gray_;
  Property<RuntimeProperty::aptDefaultGrayValue> default_gray_;
};

}  // namespace GXV
