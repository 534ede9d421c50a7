// Rejects the edge of a hand, which looks like fingers at the sides of the glass. This is only necessary while a whole
// hand may be on the glass.
#pragma once
#include "sense/touch/screening/frame.h"

void reject_palms(const ScreeningFrame& frame, TouchContacts& contacts);
