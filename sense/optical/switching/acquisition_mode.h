// Decides whether the LEDs are on, and how the front end reacts to too much light. This depends on the algorithms, the
// host and the kind of measurement.
#pragma once
#include "common/saturating.h"
#include "sense/platform/comm_status.h"

// How the front end reacts to too much light. The host uses the same numbers.
enum AcquisitionMode : u8 {
  kIgnoreSaturation = 0,
  kLedsOffIfSaturated = 1,  // switches off the LEDs whose light is monitored
  kReportSaturation = 2,
  kNoAcquisitionMode = 3
};

enum LedState : u8 { kLedsInUse = 0, kLedsForbidden = 1, kLedsIdle = 2 };  // the host uses the same numbers

struct OpticalAcquisitionState {
  u8 state;                           // a LedState
  u8 requested = kNoAcquisitionMode;  // the mode that the algorithms request
  u8 forced = kNoAcquisitionMode;     // the mode that the host requests
  u8 default_mode;  // the host's default, used while nothing else is requested; applied with the next frame
  u8 applied_default = kNoAcquisitionMode;  // the value of `default_mode` that was applied last
  bool off_while_idle;  // the value in force; `requested_off_while_idle` replaces it with the next frame
  bool requested_off_while_idle;  // setting of the host
};
extern OpticalAcquisitionState optical_acquisition;

// Records the start and the end of algorithms that need exclusive use of the LEDs.
void optical_update_exclusive_led_use(u8 enable_id, u8 disable_id);
void optical_mode_request(u8 mode);
void optical_mode_apply();
void optical_sensing_enable();
void optical_mode_release(u8 mode_key);  // records that the algorithms of a mode's episodes have ended

// Statistics for the host about the periods without light.
u32 optical_off_time_bucket(u64 duration);  // returns 0 to 7
struct OpticalLedSwitchStatistics {
  SaturatingCounter switched_off, switched_on, off_times[8];  // indexed by their class
};
extern OpticalLedSwitchStatistics optical_led_switch_statistics;

// Functions that the front end implements.
CommStatus front_end_set_acquisition_mode(u8 mode);
u8 front_end_acquisition_mode();
void front_end_allow_leds(bool on);
