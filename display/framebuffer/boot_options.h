// Settings of the framebuffer that come from boot arguments.
#pragma once
#include "common/types.h"

namespace GXV {

struct BootOptions {
  static BootOptions read();

  bool panics_on_failure = false;
  bool is_disabled = false;
  bool drops_obsolete_swaps = false;
  bool drops_noop_swaps = true;
  bool panics_on_rejected_swap = false;
  bool lights_up = false;
  u32 benchmark_period = 0;  // duration of a frame in nanoseconds; 0: no benchmark
  bool scales_for_edr = true;
  bool suppresses_power_off_report = false;  // if true, the host is not notified when the display loses power
};

}  // namespace GXV
