// The exposure of the sensor's frames. It comes from the selected one of three profiles, but never exceeds `limit`. The
// host sets one profile, and the firmware adjusts another one to the light.
#pragma once
#include "common/types.h"

enum MervaExposureProfile : u8 {
  kMervaCalibratedProfile,
  kMervaAdjustedProfile,
  kMervaHostProfile,
  kMervaProfileCount
};
constexpr u16 kMaxMervaExposure = 4095;

struct MervaExposure {
  u16 limit = kMaxMervaExposure;
  u16 profiles[kMervaProfileCount] = {};
  u8 profile = kMervaCalibratedProfile;

  u16 selected_exposure_time() const { return profiles[profile]; }
  u16 target() const { return selected_exposure_time() < limit ? selected_exposure_time() : limit; }
};
extern MervaExposure merva_exposure;

u32 merva_chip_select_profile(u32 index);  // returns 1 if the index is invalid
u16 merva_exposure_code(u16 value);        // returns the value for the chip's register

// Changes are sent to the chip between two frames. At high frame rates they are sent together with a frame's commands,
// and apply to the frame after it.
void merva_exposure_start();            // called when a stream starts
void merva_exposure_refresh();          // sends a change between frames
void merva_exposure_send_with_frame();  // sends a change with the next frame
void merva_exposure_cancel_change();    // cancels a change that waits for the next frame
// Called first for each frame; updates merva_exposure_of_latest_frame().
void merva_update_exposure_of_latest_frame();
u16 merva_exposure_of_latest_frame();  // returns the exposure of the latest frame
