// What the wearer has climbed.
#pragma once
#include "common/types.h"

struct ElevationRecord {
  u32 floors_up, floors_down;
  u32 ascended, descended;    // centimetres
  float pressure_range = -1;  // the largest since the last record, pascals; -1: none
  s8 direction;               // 1 up, -1 down
  u16 flags;
  s16 temperature = 0x7FFF;  // tenths of a degree; this one: unknown
  float pressure;            // the mean since the last record, pascals
};
static_assert(sizeof(ElevationRecord) == 32);
