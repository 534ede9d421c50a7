// A finger at the edge may be one that holds the watch: it is held back until that is clear.
#pragma once
#include "sense/touch/screening/touch_kind.h"

void hold_back_at_edges(const ScreeningFrame& frame, const TouchKind& kind, TouchContacts& contacts);
