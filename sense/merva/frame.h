// Frames of the crown's sensor: eight pixels observe a pattern on the rotating part.
#pragma once
#include "common/types.h"

constexpr u32 kMervaPixelCount = 8;
constexpr u32 kMervaStepsPerTurn = 200;  // four steps for each period of the pattern

struct merva_frame {
  u16 status;
  u16 rate;  // the chip's bit mask, until the device's thread replaces it with the rate's index
  u16 reference[kMervaPixelCount], signal[kMervaPixelCount];  // the pixels without and with light
  u16 unused;
  // The exposure. The device's thread then replaces it with the result of merva_hold_active().
  u16 stamp;
};
static_assert(sizeof(merva_frame) == 40);
