// How contacts move and change their shapes.
#pragma once
#include "sense/touch/contacts/records.h"

// A contact that ends without having been as strong as `least_peak` was a weak one.
void update_tracks(const TouchGrid& grid, const TouchTiming& timing, s16 least_peak, TouchContacts& contacts);
