// What the three devices want of the optical core: each has a client with modes of its own, and a mode names the
// algorithms that run. A switch takes some frames, so a mode is requested, then in progress, then the current one.
#pragma once
#include "common/types.h"

enum OpticalClient : u32 { kHeartRateClient, kFerraneClient, kVandrelClient, kOpticalClients };

struct OpticalClientState {
  u32 current;    // mode
  u32 requested;  // `none`: nothing is
  u32 none;
};
extern OpticalClientState optical_clients[kOpticalClients];

// The mode's key in the table of algorithms. Unknown ones stop the image.
u32 optical_mode_index(u32 client, u32 mode);
bool optical_mode_valid(u32 client, u32 mode);
u32 optical_mode_of(u32 client);  // the one that is in progress, or `none`

// What a device does with its host's wish. 0: it will happen or has, 4: the host drives the front end itself, 5: another
// one is waiting, or the front end is not ready, 1: there is no such mode.
u32 optical_client_request(u32 client, u32 mode);
inline u32 ferrane_mode_request(u32 mode) { return optical_client_request(kFerraneClient, mode); }

void optical_level_vote(u32 client, u32 level);  // how busy it keeps us

void optical_modes_begin_anew();  // the host has driven the front end itself, and leaves it to us again

bool optical_is_streaming();  // a client's mode is another than its idle one
bool optical_is_requested();  // or will be

// Only the front end's thread switches, because a request of the host can interrupt it anywhere. The flags are the
// FrameStatus of the next frame.
u32 optical_pending_endings();  // FrameStatus of a frame behind which a switch can begin
void optical_mode_switch_start(u32* flags);
bool optical_mode_switch_waits();  // for the front end's new configuration
void optical_mode_switch_end(u32* flags);

// Called with client and mode when a switch begins and when it is over.
struct OpticalModeHook {
  void (*begins)(u32 client, u32 mode) = nullptr;
  void (*is_over)(u32 client, u32 mode) = nullptr;
};
void optical_add_mode_hook(const OpticalModeHook& hook);
