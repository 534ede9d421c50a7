// Reads the possible video clocks from the configuration data of a display. Invalid data stop the image.
#pragma once
#include <vector>

#include "display/power/video_clock.h"
#include "kit/objects/collections.h"

// Returns the video clocks that a pipe can use.
std::vector<VideoClockEntry> read_video_clocks(const ZLKDictionary& target, u16 pipe);

// Returns the description of the display's link, which contains one or several timings. A single timing is stored in
// `*timing`, an array of timings in `*timings`. If `*timing` or `*timings` is not null at the call, neither of them is
// changed.
const ZLKDictionary* getVideoClockTimings(const ZLKDictionary& target, const ZLKDictionary** timing,
                                          const ZLKArray** timings);
