// The watch counts as taken off when the light falls below this share of its previous level, in 1/256.
#pragma once
#include "common/types.h"

extern u8 contact_ratio;
