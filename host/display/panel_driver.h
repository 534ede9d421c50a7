// Simulates the host's driver for the built-in panel, which switches the panel's power, starts and stops its link, and
// changes its brightness.
//
//   host::PanelDriver panel(machine);
//   panel.set_power(true);
//   panel.start();
//   panel.ramp_brightness(300, 2);  // nits, in seconds
#pragma once
#include "display/av/link/link_record.h"
#include "host/display/machine.h"

namespace host {

class PanelDriver {
 public:
  explicit PanelDriver(DisplayMachine& machine);  // the machine must have been booted

  IoStatus set_power(bool on);
  IoStatus start();  // starts the link with the timing that has the highest score
  IoStatus stop();
  // Selects a data rate of the link that does not disturb radios.
  IoStatus select_link_rate(u32 row);
  void sleep();  // stops the services of the panel's link until `wake` is called
  void wake();

  IoStatus ramp_brightness(double nits, double seconds);
  double current_nits();

 private:
  enum PowerStep : u32 {
    prepare_start = 14,
    start_ = 15,
    after_start = 16,
    before_stop = 17,
    stop_panel = 18,
    complete = 19
  };

  VideoLinkData select_best_link();
  IoStatus run(PowerStep step);
  IoStatus send_brightness_command(u16 command, s32 value);

  DisplayMachine& machine_;
  std::optional<VideoLinkData> link_;
};

}  // namespace host
