// What the data of a display say about its video clocks. What is wrong with them stops the image.
#pragma once
#include <vector>

#include "display/power/video_clock.h"
#include "kit/objects/collections.h"

std::vector<VideoClockEntry> read_video_clocks(const ZLKDictionary& target, u16 pipe);  // those of the pipe

// What describes the display's link, and its timing: either one dictionary or an array of several. Nothing is looked for
// if either is there already.
const ZLKDictionary* getVideoClockTimings(const ZLKDictionary& target, const ZLKDictionary** timing,
                                          const ZLKArray** timings);
