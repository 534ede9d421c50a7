// While the display's controller runs the frames, it also speaks to the panel: this core keeps it told of the settings that
// follow the panel's brightness and temperature.
#pragma once
#include "display/compensation/brightness_codes.h"

namespace GXV {

class UPBlock_SWMPR final : CompensatorClient {
 public:
  explicit UPBlock_SWMPR(PipeServices& pipe);

  void did_boot();
  bool load_voltages();       // the panel, or the host's driver, may say now what they are
  void set_running(bool on);  // the controller
  void set_brightness(u16 code, bool is_dimmed_digitally);
  void set_temperature(s32 temperature);  // degrees in 16.16
  void program();                         // its registers

  DBSRCompensator& source_lines() { return source_lines_; }

 private:
  void reconfigure() override;
  void refresh() override { reconfigure(); }

  PipeServices& pipe_;
  DBSRCompensator source_lines_;
  DBVVPCompensator voltage_;
  u32 temperature_ = 0;  // whole degrees, and a sign
  bool is_running_ = false;
};

}  // namespace GXV
