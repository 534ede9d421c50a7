// Simulated frames with which the network is trained.
#pragma once
#include <vector>

#include "sense/touch/frame_kernel/frame_kernel.h"

struct Example {
  // A frame as the network receives it, and as it should return it.
  FramePlane noisy, clean;
  // Limits for the returned values. Beyond them, the firmware would probably lose a contact or find a false one.
  FramePlane lowest, highest;
  float count;  // the value of one count in the network's unit
};
std::vector<Example> make_examples(double pitch, u32 seed);
