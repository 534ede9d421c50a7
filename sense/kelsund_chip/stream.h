// From the frames of the kelsund chip to the entries that the host gets, on the thread "kls".
#pragma once
#include "common/types.h"

// Stretches of time that the host marks in the entries, in 1/32768 s. One that starts behind its end has none yet.
struct KelsundWindow {
  u8 is_on;
  u64 start, end;

  bool is_open() const { return is_on && start > end; }
  bool has(u64 time) const;
  void mark(bool on, u32 length, u64 now);  // length in 1/2048 s; 0: until it is closed
};
extern KelsundWindow kelsund_windows[2];

// How the host's calibration changes the scale, relative to what the optical front end monitors.
struct KelsundScale {
  bool is_known;
  s16 offset;
  u8 factor;
};
extern KelsundScale kelsund_scale;

bool kls_stream_start();
