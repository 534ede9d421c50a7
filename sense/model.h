// Each watch model has its own image of the sensing firmware. The images mainly differ in the source folders that they
// contain. `sensing_model` contains the few other differences.
#pragma once
#include "common/types.h"

struct SensingModel {
  bool traces_start = false;  // records the start in the kernel's event trace
  u32 second_routing = 0;     // value of the second register that routes the always-on block's interrupts
};
extern const SensingModel sensing_model;
