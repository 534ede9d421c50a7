// Updates the position and the shape of contacts.
#pragma once
#include "sense/touch/contacts/records.h"

// Contacts that end without ever having reached `min_peak` are marked as weak.
void update_tracks(const TouchGrid& grid, const TouchTiming& timing, s16 min_peak, TouchContacts& contacts);
