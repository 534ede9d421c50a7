// Parses a frame: combines each sample with the settings that it was measured with.
#pragma once
#include "sense/variants/second_generation/bexite/frame.h"

extern bexite_frame_record bexite_record;  // the latest frame
// Parses the frame into `bexite_record`. `frame` null: only restarts the record's counts of frames. `refresh`: restarts
// these counts, too, and copies the settings even if the frame reports no change of them.
void bexite_pri_frame_parse(const BexiteFrame* frame, bool refresh);
