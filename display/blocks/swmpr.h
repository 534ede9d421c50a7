// While the display's controller runs the frames, it also speaks to the panel: this core keeps it told of the settings that
// follow the panel's brightness and temperature.
#pragma once
#include "display/compensation/brightness_codes.h"

namespace GXV {

class UPBlock_SWMPR final {
 public:
  explicit UPBlock_SWMPR(PipeServices& pipe);

  void did_boot();
  bool load_voltages();  // the panel, or the host's driver, may say now what they are

  // The controller has shown a frame. With its first one it takes over the panel's settings, too.
  void activate();
  void deactivate();  // it runs the frames no more
  void program();     // its registers

  void set_brightness(u16 code, bool is_dimmed_digitally);
  void set_temperature(s32 temperature);  // degrees in 16.16

  DBSRCompensator& source_lines() { return source_lines_; }

 private:
  void dbsr_changed();
  void dbvvp_changed();
  void program_dbsr();
  void program_temperature();
  void program_dbvvp();
  void call_platform_enable();

  PipeServices& pipe_;
  DBSRCompensator source_lines_;
  DBVVPCompensator voltage_;
  CompensatorCalls<UPBlock_SWMPR, &UPBlock_SWMPR::dbsr_changed> source_line_changes_{*this};
  CompensatorCalls<UPBlock_SWMPR, &UPBlock_SWMPR::dbvvp_changed> voltage_changes_{*this};
  u32 temperature_ = 0;  // whole degrees, and a sign
  bool is_enabled_ = false;
  bool has_told_host_ = false;  // whose part of it stays until it starts anew
};

}  // namespace GXV
