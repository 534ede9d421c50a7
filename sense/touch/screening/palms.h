// Where the whole hand may lie on the glass, its edge looks like fingers at the sides.
#pragma once
#include "sense/touch/screening/frame.h"

void reject_palms(const ScreeningFrame& frame, TouchContacts& contacts);
