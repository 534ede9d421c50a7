// Whether the lights are on, and how the front end reacts when there is too much of them. Algorithms, the host and the
// sort of measurement have a say.
#pragma once
#include "common/saturating.h"
#include "sense/platform/comm_status.h"

constexpr u8 kNoAcquisitionMode = 3;

struct OpticalAcquisition {
  u8 state;                           // 0: algorithms measure, 1: nobody may, 2: nothing to measure
  u8 requested = kNoAcquisitionMode;  // by the algorithms
  u8 forced = kNoAcquisitionMode;     // by the host
  u8 usual;                           // as the host has it, from the next frame on
  bool off_while_idle;                // the value in force
  bool wants_off_while_idle;          // the host's setting
};
extern OpticalAcquisition optical_acquisition;

void optical_lights_switch(u8 enable_id, u8 disable_id);  // algorithms that need the lights for themselves
void optical_mode_request(u8 mode);
void optical_mode_apply();
void optical_sensing_enable();
void optical_mode_release(u8 alg_id);

// For the host.
u32 optical_off_time_class(u64 duration);  // 0 to 7
struct OpticalLightStatistics {
  Saturating switched_off, switched_on, off_times[8];  // by their class
};
extern OpticalLightStatistics optical_light_statistics;

// The front end's.
CommStatus front_end_set_acquisition_mode(u8 mode);
u8 front_end_acquisition_mode();
void front_end_allow_lights(bool on);
