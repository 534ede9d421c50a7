#include "sense/optical/switching/between_frames.h"

#include <utility>

#include "sense/optical/modes.h"
#include "sense/optical/switching/acquisition_mode.h"
#include "sense/optical/switching/algorithm_switch.h"

void optical_begin_mode_switches(u32* flags) {
  optical_alg_switch_begin(flags);
  // An algorithm switch and a mode change both replace running algorithms, so the mode change waits until the algorithm
  // switch is complete.
  if (!optical_switch.waits) optical_mode_switch_start(flags);
}

void optical_apply_settings() {
  OpticalAcquisitionState& wanted = optical_acquisition;
  // While the host forces a mode, a new default mode is not applied yet.
  const bool is_forced = wanted.forced != kNoAcquisitionMode;
  if (!is_forced && wanted.applied_default != wanted.default_mode) optical_mode_apply();
  if (std::exchange(wanted.off_while_idle, wanted.requested_off_while_idle) !=
      wanted.requested_off_while_idle)
    optical_sensing_enable();
}
