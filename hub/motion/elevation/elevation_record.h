// The floors and the height that the wearer has climbed.
#pragma once
#include "common/types.h"

struct ElevationRecord {
  u32 floors_up, floors_down;
  u32 ascended, descended;  // in centimetres
  // Largest variation of the pressure within any second since the last record, in pascals; -1: unknown.
  float pressure_range = -1;
  s8 direction;  // 1: up, -1: down
  u16 flags;
  s16 temperature = 0x7FFF;  // in tenths of a degree Celsius; 0x7FFF: unknown
  float pressure;            // mean pressure since the last record, in pascals
};
static_assert(sizeof(ElevationRecord) == 32);
