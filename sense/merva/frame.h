// What the crown's sensor sees: eight pixels look at a pattern on the part that turns.
#pragma once
#include "common/types.h"

constexpr u32 kMervaPixels = 8;
constexpr u32 kMervaStepsPerTurn = 200;  // four for each period of the pattern

struct merva_frame {
  u16 status;
  u16 rate;                                           // as the chip says it, a mask; then its index
  u16 reference[kMervaPixels], signal[kMervaPixels];  // without light and with it
  u16 unused;
  u16 stamp;  // the exposure; then whether the crown is held
};
static_assert(sizeof(merva_frame) == 40);
