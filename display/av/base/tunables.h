// Settings for the services of all displays. Boot arguments can change them; they are read once.
#pragma once
#include "common/types.h"

struct AVTunables {
  bool filters_uncommon_modes = true;
  // How long a display stays dark while its interfaces are removed and added again.
  u32 restart_dark_ms = 2000;

  // Settings of services that have their own HDMI transmitter.
  bool disables_scrambling = false, disables_link_monitoring = false;
  bool monitors_errors = true;
  u32 monitor_delay_ms = 1250;
  u32 error_injection = 0;

  u32 link_quality_delay_ms = 20'000;  // delay until the measurement of the link quality starts
  u32 error_period_ms = 2750;  // duration of the measurement of character errors after a link has started
  // If the last error is older than this at the end of the measurement, all errors are ignored.
  u32 min_stable_ms = 1000;
  u32 max_errors = 10;  // errors per second above which the link is restarted
  bool has_no_virtual_audio = false;

  static AVTunables loadTunables();
};

const AVTunables& av_tunables();
