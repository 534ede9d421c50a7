// The pins of the optical front end. Some LEDs have an external supply, which is on while the front end uses them. If
// these LEDs cause too much light, the supply is cut until it is requested again.
#pragma once
#include "sense/front_ends/saturation_history.h"
#include "sense/platform/comm_status.h"

struct BexiteSupply {
  bool is_overridden;    // the host drives the supply's pins itself
  bool is_kick_blocked;  // only the host may restore the supply after a cut
  bool is_allowed = true;
  bool is_monitored;
  bool is_cut_when_saturated;
  SaturationLimits limits;
};
extern BexiteSupply bexite_supply;

// `selector` 1: a second reset line, which only the host uses; others: the chip's reset line.
CommStatus bexite_pri_reset_line_set(u32 selector, u32 level);
CommStatus bexite_pri_line45_set(u32 level);
CommStatus bexite_pri_line103_set(u32 level);
CommStatus bexite_pri_line103_get(u8* level);
CommStatus bexite_pri_strobe_set(u32 level);
// How the monitor pin is used. The host uses the same numbers.
enum MonitorPinMode : u32 {
  kMonitorsLight = 0,   // the chip drives the pin, and each frame is checked for too much light
  kRestoresSupply = 1,  // like kDrivenHigh; also restores the LEDs' external supply after a cut
  kDrivenHigh = 2       // this processor drives the pin high, and frames are not checked
};
CommStatus bexite_pri_line53_set(u32 mode);  // a MonitorPinMode
// Call before every write to the chip. Switches the LEDs' external supply on if the registers to be written require
// it, otherwise off.
void bexite_pri_pending_service();
// Calls bexite_pri_line53_set(mode), which can restore the supply after a cut. Fails if only the host may
// do this (`is_kick_blocked`).
CommStatus bexite_pri_kick(u32 mode);
CommStatus bexite_pri_set_run_state(u8 mode);  // an AcquisitionMode

// Call for each frame. `is_saturated`: LEDs with the external supply have caused too much light. `is_measuring`: false
// for the frames that report the chip's start or stop.
void bexite_pri_handle_saturation(bool is_saturated, bool is_measuring);
void bexite_pri_burst_clear();
u32 bexite_saturated_frame_count();

// Reports the state of the supply to the host.
void bexite_pri_error_report(u8 state);
void bexite_pri_error_report_now();
extern void (*bexite_pri_event_hook)(u8 state);
