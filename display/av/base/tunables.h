// What can be changed about all displays' services by boot arguments. They are read once.
#pragma once
#include "common/types.h"

struct AVTunables {
  bool filters_uncommon_modes = true;
  u32 restart_dark_ms = 2000;  // between taking the interfaces away and bringing them back

  // The next ones are for services with a HDMI transmitter of their own.
  bool disables_scrambling = false, disables_link_monitoring = false;
  bool monitors_errors = true;
  u32 monitor_delay_ms = 1250;
  u32 error_injection = 0;

  u32 link_quality_delay_ms = 20'000;  // until errors count for it
  u32 error_period_ms = 2750;          // of a measurement
  u32 least_stable_ms = 1000;          // errors before that are over
  u32 most_errors = 10;                // a second
  bool has_no_virtual_audio = false;

  static AVTunables loadTunables();
};

const AVTunables& av_tunables();
