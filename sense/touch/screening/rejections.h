// Contacts that look like fingers and are none.
#pragma once
#include "sense/touch/screening/frame.h"

// Only the edge of something showed, and it did not move.
void reject_weak_contacts(TouchContacts& contacts);
// A thumb that rests where swipes begin.
void reject_resting_contacts(const ScreeningFrame& frame, TouchContacts& contacts);
