// The watch counts as taken off when the light that the skin reflects falls below `contact_ratio` / 256 of its
// long-term average.
#pragma once
#include "common/types.h"

extern u8 contact_ratio;
