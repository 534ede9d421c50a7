// The stream of frames from the crown's sensor. The chip signals when a frame can be fetched. The functions in
// MervaHooks then process the frame in interrupt context.
#pragma once
#include "sense/merva/frame.h"

enum MervaChipMode : u8 {
  kMervaSingleFrames,
  kMervaFrameBatches,        // four frames in quick succession followed by a pause, to save power
  kMervaDirectSensorAccess,  // the host controls the frames
};
extern MervaChipMode merva_chip_mode;  // only changes while there is no stream

// Hooks can be null.
struct MervaHooks {
  void (*statistics)(const merva_frame& first, u16 exposure);  // called before the others
  void (*frame)(const merva_frame* frame, u32 count);
  void (*batch)(const merva_frame* frames, u32 count);
  void (*error)();
};
extern MervaHooks merva_hooks;

bool merva_chip_bringup();  // returns false if the chip does not exist
extern u16 merva_identity;

void merva_chip_start();
void merva_chip_stop(bool is_deep);
bool merva_is_streaming();
