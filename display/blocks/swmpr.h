// While the display's controller shows the frames, it also sends the panel's settings. This class updates the settings
// that depend on brightness and temperature.
#pragma once
#include "display/compensation/brightness_codes.h"

namespace GXV {

class UPBlock_SWMPR final {
 public:
  explicit UPBlock_SWMPR(PipeServices& pipe);

  void did_boot();
  // Loads the factory's voltages, which may be provided or changed while the display is running. Always returns true.
  bool load_voltages();

  // Called when the controller has shown a frame. After the first frame, the controller also controls the panel's
  // settings.
  void activate();
  void deactivate();  // called when the controller no longer shows the frames
  void program();     // writes the registers

  void set_brightness(u16 code, bool is_dimmed_digitally);
  void set_temperature(s32 temperature);  // `temperature` is in degrees (16.16)

  DBSRCompensator& dbsr_compensator() { return dbsr_compensator_; }

 private:
  void dbsr_changed();
  void dbvvp_changed();
  void program_dbsr();
  void program_temperature();
  void program_dbvvp();
  void call_platform_enable();

  PipeServices& pipe_;
  DBSRCompensator dbsr_compensator_;
  DBVVPCompensator voltage_;
  CompensatorClientAdapter<UPBlock_SWMPR, &UPBlock_SWMPR::dbsr_changed> source_line_changes_{*this};
  CompensatorClientAdapter<UPBlock_SWMPR, &UPBlock_SWMPR::dbvvp_changed> voltage_changes_{*this};
  u32 temperature_ = 0;  // in degrees; bit 7: negative
  bool is_enabled_ = false;
  // Whether the host was asked to call its platform function "function-swmpr_enable". This is necessary only once,
  // until the host restarts.
  bool has_notified_host_ = false;
};

}  // namespace GXV
