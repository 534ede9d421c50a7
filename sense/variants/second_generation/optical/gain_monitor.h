// Skin and daylight change during long measurements. Every second, a GainMonitor compares the gains in use with those
// that gain control would choose now. If they have differed for half a minute, the measurements are tuned again.
#pragma once
#include "common/saturating.h"

// Compares the settings that gain control would choose now with those in force.
struct GainComparison {
  float power = 1, light = 1;  // chosen value divided by the value in force
  bool differs = false;        // whether a chosen gain or rate differs from the one in force
};

#pragma pack(push, 1)
class GainMonitor {
 public:
  void clear() { *this = {.retunings = retunings}; }
  bool is_due(u32 frequency);                     // call for each frame; `frequency`: frames per second
  bool update(const GainComparison& comparison);  // returns whether to tune again

  u8 is_on = 0;
  u32 elapsed = 0;  // time since the last comparison, in 1/256 s
  u16 power_checks = 0, changed_checks = 0, light_checks = 0, retunings = 0;
  u8 reserved[17] = {};
};
#pragma pack(pop)
static_assert(sizeof(GainMonitor) == 30);

// Returns the frames per second that a request key contains; stops the image if the key is unknown.
u32 requested_frame_rate(u64 key);
void monitor_gains(u64 key);  // call for each frame
