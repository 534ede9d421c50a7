// The stream of the sensor's frames. The chip calls for each of them to be fetched; what is to be done with them, the hooks
// do in interrupt context.
#pragma once
#include "sense/merva/frame.h"

enum MervaChipMode : u8 {
  kMervaSingle,
  kMervaBatches,  // four frames in quick succession, then a rest, to save power
  kMervaDirect,   // frames as the host has the chip make them
};
extern MervaChipMode merva_chip_mode;  // changes only while there is no stream

// Absent ones are skipped.
struct MervaHooks {
  void (*statistics)(const merva_frame& first, u16 exposure);  // before the others
  void (*frame)(const merva_frame* frame, u32 count);
  void (*batch)(const merva_frame* frames, u32 count);
  void (*error)();
};
extern MervaHooks merva_hooks;

bool merva_chip_bringup();  // false: there is no such chip
extern u16 merva_identity;

void merva_chip_start();
void merva_chip_stop(bool deeply);
bool merva_is_streaming();
