// Marks contacts that entered the glass across its edge. They may be unintentional, so special rules apply to them.
#pragma once
#include "sense/touch/contacts/records.h"

enum TrackFlags : u16 { kAtEdge = 1, kMovedAwayFromEdge = 0x10, kEnteredOverEdge = 0x4000 };

void classify_edge_contact(const TouchGrid& grid, u32 now, bool is_busy, TouchTrack& track);
