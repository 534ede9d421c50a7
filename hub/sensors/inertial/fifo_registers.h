// FIFO registers that all chips supported by fifo_imu.h have in common.
#pragma once
#include "common/fields.h"

// This bit of the watermark register switches the FIFO on. The lower bits contain the watermark as a number of entries.
constexpr u32 kFifoEnableBit = 1 << 6;

union ImuPower {
  u16 word = 0;
  Field<u16, 0, 2> rate;
  Field<u16, 4, 4> on;
  Field<u16, 5, 5> gyroscope;
  Field<u16, 6, 6> accelerometer_decimated;
  Field<u16, 7, 7> gyroscope_decimated;
};
union ImuDecimation {  // 0: factor 2, 1: factor 4, and so on
  u16 word = 0;
  Field<u16, 0, 1> gyroscope;
  Field<u16, 4, 5> accelerometer;
};
