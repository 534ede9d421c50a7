// From the chip's frames to those who want them. The sequencer fetches a frame whenever the chip has one, and the thread
// "bc_optical" checks it, puts it in order and passes it on.
#pragma once
#include "common/types.h"

struct BexiteReports {
  bool raw_frames;
  bool has_strobe;  // a pin shows each frame that comes
};
extern BexiteReports bexite_pri_reports;
