// The host's data about the glass of this watch. The host can read and write the record.
#pragma once
#include "sense/touch/raw/glass/frame.h"

struct TouchParameters {
  u16 area2[kChannelCount];
  u16 area3[kMaxNodes];
  u16 reference_gains[kMaxNodes], position_gains[kMaxNodes], force_gains[kMaxNodes];  // in 4096ths
  u16 area7[kMaxNodes];
  u16 area8[kChannelCount];
  float calibration_map[kMaxNodes];
  u8 channel_nodes[kChannelCount];
  float response[2][kMaxNodes];  // linear and quadratic response to a press
  // TouchModel multiplies this by its estimate PressGainState::gain, and adds the product to `response`.
  float extended_response[2][kMaxNodes];
  float drift[kMaxNodes];
  enum Cover : u8 { unknown_cover, obrel, glass } cover;
  enum Size : u8 { unknown_size, small, large } size;
};
constexpr u32 kParametersSize = 1694;
static_assert(offsetof(TouchParameters, calibration_map) == 528 &&
              offsetof(TouchParameters, response) == 732 && offsetof(TouchParameters, drift) == 1500 &&
              offsetof(TouchParameters, size) == kParametersSize - 1);

// Matrices that predict how the measurements of an untouched glass develop from frame to frame.
struct TouchModelMatrices {
  static constexpr u32 kStateSize = 2 * kMaxNodes + 1;

  float k[kStateSize * kMaxNodes], b[kStateSize * kStateSize], h[kMaxNodes * kMaxNodes],
      m[kMaxNodes * kStateSize];
};
