// Converts the frames of the kelsund chip to entries for the host, on the thread "kls".
#pragma once
#include "common/types.h"

// A period that the host marks: the entries of this time carry a flag. Times are in 1/32768 s. If `start` is after
// `end`, the period is still open.
struct KelsundHostMarkedPeriod {
  u8 is_on;
  u64 start, end;

  bool is_open() const { return is_on && start > end; }
  bool contains(u64 time) const;
  // Begins or ends the marked period. `length`: in 1/2048 s; 0: the period lasts until a call ends it.
  void set_marked(bool on, u32 length, u64 now);
};
extern KelsundHostMarkedPeriod kelsund_host_marked_periods[2];

// The host's calibration of the samples' scale. The scale is multiplied by `factor` and divided by bits 4 to 11 of the
// optical front end's monitor register. Each optical frame contains this register's value.
struct KelsundScaleCalibration {
  bool is_known;
  s16 offset;
  u8 factor;
};
extern KelsundScaleCalibration kelsund_scale;

bool kls_stream_start();
