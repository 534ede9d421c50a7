// The output pin of the sensor's chip. The host sets its level.
#pragma once
#include "common/types.h"

struct MervaOutput {
  u8 is_driven = 0, level = 0;
};
extern MervaOutput merva_output;

void merva_set_output(const MervaOutput& output);
u16 merva_rest_word(bool deeply);  // returns the rate register's value for rest or, if `deeply`, deep rest
