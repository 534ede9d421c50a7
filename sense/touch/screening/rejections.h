// Rejects contacts that look like fingers but are not intended as touches.
#pragma once
#include "sense/touch/screening/frame.h"

// Rejects contacts that only showed the edge of an object and did not move.
void reject_weak_contacts(TouchContacts& contacts);
// Rejects a thumb that rests where swipes begin.
void reject_resting_contacts(const ScreeningFrame& frame, TouchContacts& contacts);
