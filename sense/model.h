// The device models of the sensing firmware. Their images mainly differ in their source folders; each image defines the
// few remaining differences here.
#pragma once
#include "common/types.h"

struct SensingModel {
  bool traces_start = false;  // records the start in the kernel's event trace
  u32 second_routing = 0;     // value of the second register that routes the always-on block's interrupts
};
extern const SensingModel sensing_model;
