// How far the light may fall, in 1/256 of what it was, before the watch counts as taken off.
#pragma once
#include "common/types.h"

extern u8 contact_ratio;
