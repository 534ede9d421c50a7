// The device models that the sensing firmware is built for. They differ in the folders that their images are made of; the
// little besides stands here and is said by each image.
#pragma once
#include "common/types.h"

struct SensingModel {
  bool traces_start = false;  // in the kernel's event trace
  u32 second_routing = 0;     // of the always-on block's interrupts
};
extern const SensingModel sensing_model;
