// Reads the possible video clocks from the configuration data of a display. Invalid data stop the image.
#pragma once
#include <vector>

#include "display/power/video_clock.h"
#include "kit/objects/collections.h"

// Returns the video clocks that a pipe can use.
std::vector<VideoClockEntry> read_video_clocks(const ZLKDictionary& target, u16 pipe);

// Finds the description of the display's link and the timing in it, which is either a dictionary (`timing`) or an array
// of several (`timings`). Does nothing if one of them is already set.
const ZLKDictionary* getVideoClockTimings(const ZLKDictionary& target, const ZLKDictionary** timing,
                                          const ZLKArray** timings);
