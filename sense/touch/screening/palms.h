// Rejects the edge of a hand, which looks like fingers at the sides of the glass. Only needed if
// ScreeningFrame::may_contain_hand is set.
#pragma once
#include "sense/touch/screening/frame.h"

void reject_palms(const ScreeningFrame& frame, TouchContacts& contacts);
