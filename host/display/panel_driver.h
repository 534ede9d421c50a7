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
  IoStatus choose_rate(u32 row);
  void sleep();  // stops the services of the panel's link until `wake` is called
  void wake();

  IoStatus ramp_brightness(double nits, double seconds);
  double nits();

 private:
  enum Step : u32 { prepare = 14, start_ = 15, did_start = 16, will_stop = 17, stop_ = 18, complete = 19 };

  VideoLinkData choose_link();
  IoStatus run(Step step);
  IoStatus brightness(u16 command, s32 value);

  DisplayMachine& machine_;
  std::optional<VideoLinkData> link_;
};

}  // namespace host
