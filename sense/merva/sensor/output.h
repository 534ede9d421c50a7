// The output pin of the sensor's chip. The host sets its level.
#pragma once
#include "common/types.h"

struct MervaOutputPin {
  u8 is_driven = 0, level = 0;
};
extern MervaOutputPin merva_output_pin;

void merva_set_output_pin(const MervaOutputPin& output);
// Returns the value of the rate register with which the chip idles. If `is_deep` is set, the chip saves more power.
u16 merva_idle_rate_value(bool is_deep);
