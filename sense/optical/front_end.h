// The interface of the primary optical front end for the optical software. Each chip generation implements it in its
// own folder, and converts its chip's data to frames.
#pragma once
#include "sense/platform/interfaces/hid_requests.h"

enum class FrontEndState {
  off,
  unresponsive,  // off, because the chip has sent no frames; it may never send any again
  idle,
  busy
};
FrontEndState front_end_state();
// Returns false if hosts must wait with this request until the chip has started. Mode 0, which ends a measurement, is
// also accepted while the chip is unresponsive.
bool front_end_accepts_mode(u32 mode);
bool front_end_is_in_direct_mode();  // returns whether the host controls the chip directly; no algorithm runs then
void front_end_switch_on();          // the front end is never switched off again
void front_end_wake();               // lets the front end's thread handle new requests
// Requests for direct control by the host; linked to the optical device's other requests.
// The host begins direct control with {0x30, 1}. To end it with {0x30, 0}, it must first stop the measurement with
// {0x32, 0} and wait until the chip is idle (0x32 returns 0). Before that, {0x30, 0} fails, and all modes are refused.
extern const HidRequests kFrontEndRequests;
