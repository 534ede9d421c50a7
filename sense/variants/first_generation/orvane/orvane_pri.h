// The primary optical front end that is on the board.
#pragma once
#include "sense/variants/first_generation/orvane/front_end.h"

extern OrvaneFrontEnd orvane_pri;
