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
// Returns false if hosts must wait with their requests until the chip has started.
bool front_end_is_ready_for_modes();
bool front_end_is_in_direct_mode();  // returns whether the host controls the chip directly; no algorithm runs then
void front_end_switch_on();          // the front end is never switched off again
void front_end_wake();               // lets the front end's thread handle new requests
// Requests for direct control by the host; linked to the optical device's other requests.
extern const HidRequests kFrontEndRequests;
