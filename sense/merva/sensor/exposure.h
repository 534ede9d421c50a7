// How long the sensor exposes its frames: what the chosen one of three profiles says, up to a limit. The host sets one
// of them, another one adjusts itself.
#pragma once
#include "common/types.h"

enum MervaProfile : u8 { kMervaCalibratedProfile, kMervaAdjustedProfile, kMervaHostProfile, kMervaProfiles };
constexpr u16 kMervaLongestExposure = 4095;

struct MervaExposure {
  u16 limit = kMervaLongestExposure;
  u16 profiles[kMervaProfiles] = {};
  u8 profile = kMervaCalibratedProfile;

  u16 chosen() const { return profiles[profile]; }
  u16 wanted() const { return chosen() < limit ? chosen() : limit; }
};
extern MervaExposure merva_exposure;

u32 merva_chip_select_profile(u32 index);  // 1: it can't be
u16 merva_exposure_code(u16 value);        // as the chip wants it

// A change reaches the chip between two frames or, when they come too fast for that, along with the next one; the one
// after that is exposed by it.
void merva_exposure_begin();    // with a stream
void merva_exposure_refresh();  // between frames
void merva_exposure_follow();   // along with the next frame
void merva_exposure_cancel();   // what was to go along
void merva_exposure_advance();  // another frame has come
u16 merva_exposure_applied();   // to the last frame
