// Fingers that come over the edge of the glass are not always meant for it.
#pragma once
#include "sense/touch/contacts/records.h"

void judge_edge(const TouchGrid& grid, u32 now, bool is_busy, TouchTrack& track);
