// The optical front end of this board.
#pragma once
#include "sense/variants/second_generation/bexite/front_end.h"

extern BexiteFrontEnd bexite_pri;
