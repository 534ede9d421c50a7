// Replaces an algorithm by another one without changing the group's mode. Any thread may request this; it is done
// between two frames.
#pragma once
#include "sense/optical/algorithm.h"
#include "sense/optical/front_end.h"

struct OpticalAlgorithmSwitch {
  u8 enable_id = kNoAlgorithm, disable_id = kNoAlgorithm;
  // Group whose algorithm is replaced; kOpticalAlgorithmGroupCount: no switch is requested.
  u8 group = kOpticalAlgorithmGroupCount;
  bool is_requested = false;
  bool waits = false;  // whether the switch waits for the front end's new configuration
};
extern OpticalAlgorithmSwitch optical_switch;

void optical_alg_switch_begin(u32* flags);  // begins the requested change if the front end may be programmed
void optical_alg_switch(u32* flags);        // starts the new algorithm, and marks its first frame in `flags`
void optical_alg_switch_finish(u8 group);

// An algorithm that the host runs as a test.
struct OpticalAlgorithmOverride {
  bool is_active;
  u8 selection;
};
extern OpticalAlgorithmOverride optical_override;
u32 optical_alg_override_start(u8 group, u8 key, u8 alg_id, u8 value);
void optical_alg_override_stop();

// Returns whether the host controls the front end directly or tests an algorithm. Until it ends this, no mode runs, and
// requests for modes are refused.
inline bool optical_modes_are_suspended() {
  return front_end_is_in_direct_mode() || optical_override.is_active;
}
