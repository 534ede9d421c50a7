// A regular report of the ferrane device, independent of whether the watch is worn.
#pragma once
#include "common/types.h"

#pragma pack(push, 1)
struct WristMotionSummary {  // the wrist's movement
  s32 activity, axes[3];
};

struct ContactSummary {
  u8 id = 0x70;
  u16 sequence;
  u8 tag;
  u64 time;
  s32 signal, dark;
  u8 gain, current;
  s32 lit_sample_variance, dark_sample_variance, variance;
  struct {  // second generation: the latest measurement for QuickContactCheck
    s32 difference = -1, dark = -1;
    u8 gain = 0xFF;
    u16 current = 0xFFFF;
  } quick;
  struct LightComparison {  // first generation: a comparison of the reflected light of several colours
    float ratios[2];
    s32 differences[4];
    u32 dark[4];
    u8 gains[4];
    u16 current;
    struct {
      float max, min;
    } extremes[2];
  } lights[2];
  WristMotionSummary motion;  // at the time of the previous summary
};
static_assert(sizeof(ContactSummary) == 185);
#pragma pack(pop)
