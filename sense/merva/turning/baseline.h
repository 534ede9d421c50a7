// The baseline of the crown's sensor: the part of each pixel's value that does not come from the pattern on the crown.
#pragma once
#include <algorithm>

#include "sense/merva/frame.h"
#include "sense/merva/settings.h"

struct MervaBaselines {
  u16 pixels[3][kMervaPixelCount] = {};  // indexed by MervaBaselineMode

  const u16 (&selected() const)[kMervaPixelCount] { return pixels[merva_settings.baseline]; }

  void calibrate(const u16 (&dark)[kMervaPixelCount]) {
    std::ranges::copy(dark, pixels[kMervaTrackedBaseline]);
    std::ranges::copy(dark, pixels[kMervaCalibratedBaseline]);
  }
  void update_tracked_baseline(const u16 (&reference)[kMervaPixelCount]) {
    u16(&tracked)[kMervaPixelCount] = pixels[kMervaTrackedBaseline];
    for (u32 i = 0; i < kMervaPixelCount; ++i) {
      const u32 kept = static_cast<u32>(static_cast<s16>(tracked[i]) * 240) >> 8;
      tracked[i] = static_cast<u16>((reference[i] >> 4) + kept);
    }
  }
};
extern MervaBaselines merva_baselines;
