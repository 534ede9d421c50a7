// Offsets of the probe's registers, through which the test image reports to its test.
#pragma once
#include "common/types.h"

enum Word : u32 {
  kStatus = 0x08,       // status of each access to the sensor
  kIdentity = 0x10,     // register 15 of the sensor
  kTemperature = 0x18,  // the measured temperature
  kStart = 0x20,        // a sequence was started
  kResult = 0x28,       // the sequence's result has arrived
};
