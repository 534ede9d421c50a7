// Each watch model has its own image of the sensing firmware. The images mainly differ in the source folders that they
// contain. `watch_model_config` contains the few other differences.
#pragma once
#include "common/types.h"

struct WatchModelConfig {
  bool traces_start = false;  // records the start in the kernel's event trace
  u32 second_routing = 0;     // value of the second register that routes the always-on block's interrupts
};
extern const WatchModelConfig watch_model_config;
