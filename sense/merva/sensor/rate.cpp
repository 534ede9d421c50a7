#include "sense/merva/sensor/rate.h"

#include <bit>
#include <utility>

#include "sense/merva/sensor/counters.h"
#include "sense/merva/sensor/frames.h"
#include "sense/merva/sensor/registers.h"
#include "sense/platform/votes.h"

static u32 merva_rate_index = kMervaDefaultFrameRateIndex;

u32 merva_rate_index_from_mask(u16 mask) {
  constexpr u32 kKnown = 1 << 13 | 1 << 12 | 1 << 11 | 1 << 9 | 1 << 8 | 1 << 5;
  const u32 index = 15u - static_cast<u32>(std::countr_one(static_cast<u16>(mask & 0x7FFF)));
  return mask == merva_rate_mask(index) && kKnown >> index & 1 ? index : kMervaDefaultFrameRateIndex;
}

void merva_write_frame_rate() {
  merva_chip_write_reg(kMervaRateRegister, merva_rate_mask(merva_rate_index));
  if (auto* const rate = merva_current_usage_statistics().at(merva_rate_index)) ++rate->selections;
}

void merva_chip_set_rate(u32 index) {
  if (merva_chip_mode == kMervaDirectSensorAccess) return;
  power_hold_vote(kMervaHold, index > kMervaDefaultFrameRateIndex);
  const bool changes = std::exchange(merva_rate_index, index) != index;
  if (changes && merva_is_streaming() && merva_chip_mode == kMervaSingleFrames) merva_write_frame_rate();
}
