// Checks the health of the optical front end by the contents of its frames.
#pragma once
#include "sense/variants/second_generation/bexite/frame.h"

// Both functions count the errors that they find, and return false if the chip has to be restarted.
bool bexite_check_status(const BexiteFrame& frame);
bool bexite_check_samples(const BexiteFrame& frame);
