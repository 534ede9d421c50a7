// Whether the chip is well, by what its frames say.
#pragma once
#include "sense/variants/second_generation/bexite/frame.h"

// Each counts what is wrong. False: the chip has to start again.
bool bexite_status_is_good(const BexiteFrame& frame);
bool bexite_samples_are_good(const BexiteFrame& frame);
