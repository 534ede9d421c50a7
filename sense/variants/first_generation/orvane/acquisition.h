// From the chip's frames to those who want them. The sequencer fetches a frame whenever the chip has one, and the thread
// "bc_optical" checks it, adds the settings that it was measured with and passes it on.
#pragma once
#include "sense/variants/first_generation/orvane/frame.h"

struct OrvaneReports {
  bool raw_frames;
  bool watches_saturation;
};
extern OrvaneReports orvane_pri_reports;

// Faults that the host wants to see, for so many of the next frames.
struct OrvaneInjections {
  u8 status12, saturation, tag8;
};
extern OrvaneInjections orvane_pri_injections;
