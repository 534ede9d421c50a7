// The host's driver for the built-in panel: powers it, takes its link up and down, and moves its brightness.
//
//   host::PanelDriver panel(machine);
//   panel.set_power(true);
//   panel.start();
//   panel.move_to(300, 2);  // nits, in seconds
#pragma once
#include "display/av/link/link_record.h"
#include "host/display/machine.h"

namespace host {

class PanelDriver {
 public:
  explicit PanelDriver(DisplayMachine& machine);  // which has been booted

  IoStatus set_power(bool on);
  IoStatus start();  // with the best timing that the display has
  IoStatus stop();
  IoStatus choose_rate(u32 row);  // of the link in its normal mode, so that it disturbs no radio
  void sleep();  // the display's interfaces go, and come back
  void wake();

  IoStatus move_to(double nits, double seconds);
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
