// The optical modes of the three devices. Each device is a client with its own modes, and each mode selects the
// algorithms that run. Changing the mode takes several frames: it is first requested, then in progress, and finally
// current.
#pragma once
#include "common/types.h"
#include "sense/platform/comm_status.h"
#include "sense/platform/votes.h"

enum OpticalClient : u32 { kHeartRateClient, kFerraneClient, kVandrelClient, kOpticalClientCount };

struct OpticalClientState {
  u32 current;    // current mode
  u32 requested;  // requested mode; equal to `none` if there is no request
  u32 none;
};
extern OpticalClientState optical_clients[kOpticalClientCount];

// Returns the key that identifies the mode in the table of algorithms. Unknown modes stop the image.
u32 optical_mode_index(u32 client, u32 mode);
bool optical_mode_valid(u32 client, u32 mode);
// Returns the mode to which the client is changing; its `none` if it is not changing.
u32 optical_mode_of(u32 client);

// Requests a mode for the host. Returns
//   ok           if the mode will begin, or is already set,
//   failed       if the client has no such mode,
//   wrong_state  if the host controls the front end directly, or measures something that it has defined itself,
//   not_ready    if the client's previous request is still pending, or the front end is not ready.
CommStatus optical_request_mode(u32 client, u32 mode);
inline CommStatus ferrane_mode_request(u32 mode) { return optical_request_mode(kFerraneClient, mode); }

void optical_vote_for_activity_level(u32 client, ActivityLevel level);

void optical_restart_modes();  // called when the host has stopped controlling the front end directly

bool optical_is_streaming();            // whether a client's mode is not its idle one
bool optical_is_mode_change_pending();  // whether a change of mode is requested or in progress

// These functions change modes and are only called by the front end's thread. The host's requests can arrive while this
// thread programs the chip, so they only store the requested mode. `flags` is the FrameStatus of the next frame.
u32 optical_flags_of_ending_modes();  // returns the FrameStatus bits of the modes that end with this frame
void optical_mode_switch_start(u32* flags);
bool optical_is_mode_switch_waiting();  // whether a mode change waits for the front end's new configuration
void optical_mode_switch_end(u32* flags);

// Called with client and mode at the beginning and at the end of a change.
struct OpticalModeHook {
  void (*on_begin)(u32 client, u32 mode) = nullptr;
  void (*on_end)(u32 client, u32 mode) = nullptr;
};
void optical_add_mode_hook(const OpticalModeHook& hook);
