// The output pin of the sensor's chip. The host sets its level.
#pragma once
#include "common/types.h"

struct MervaOutput {
  u8 is_driven = 0, level = 0;
};
extern MervaOutput merva_output;

void merva_set_output(const MervaOutput& output);
// Returns the value of the rate register with which the chip idles. If `deeply` is set, the chip saves more power.
u16 merva_idle_word(bool deeply);
