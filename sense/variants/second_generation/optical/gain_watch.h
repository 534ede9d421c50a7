// Skin and daylight change while an algorithm measures for long. Every second somebody looks what gain control would choose
// by now; when that has been something else for half a minute, the measurements are tuned again.
#pragma once
#include "common/saturating.h"

// What gain control would choose, against what is in force.
struct GainJudgement {
  float power = 1, light = 1;  // ratios
  bool differs = false;        // in a gain or a rate
};

#pragma pack(push, 1)
class GainWatch {
 public:
  void clear() { *this = {.tuned_again = tuned_again}; }
  bool is_due(u32 frequency);                  // with each frame; so many come in a second
  bool judge(const GainJudgement& judgement);  // true: it is time to tune again

  u8 is_on = 0;
  u32 elapsed = 0;  // in 1/256 s
  u16 power_checks = 0, changed_checks = 0, light_checks = 0, tuned_again = 0;
  u8 reserved[17] = {};
};
#pragma pack(pop)
static_assert(sizeof(GainWatch) == 30);

u32 beat_frequency(u64 key);  // of frames with this key; an unknown one stops the image
void watch_gains(u64 key);    // with each frame
