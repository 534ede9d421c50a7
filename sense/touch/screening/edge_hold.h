// Holds back contacts at the edge of the glass until it is clear that they are not fingers that hold the watch.
#pragma once
#include "sense/touch/screening/touch_kind.h"

void hold_back_edge_contacts(const ScreeningFrame& frame, const TouchKindEstimator& kind,
                             TouchContacts& contacts);
