// Parses a frame: combines each sample with the settings that it was measured with.
#pragma once
#include "sense/variants/second_generation/bexite/frame.h"

extern bexite_frame_record bexite_record;  // the latest frame
void bexite_pri_frame_parse(const BexiteFrame* frame,
                            bool refresh);  // `frame` null: only restarts the record's count of frames
