// Reads the video clocks from the data of a display. Invalid data stop the image.
#pragma once
#include <vector>

#include "display/power/video_clock.h"
#include "kit/objects/collections.h"

// Returns the video clocks of a pipe.
std::vector<VideoClockEntry> read_video_clocks(const ZLKDictionary& target, u16 pipe);

// Finds the description of the display's link, and its timing, which is either a dictionary or an array of several.
// Does nothing if one of them is already set.
const ZLKDictionary* getVideoClockTimings(const ZLKDictionary& target, const ZLKDictionary** timing,
                                          const ZLKArray** timings);
