// Events that only occur on the link of the raw glass.
#pragma once
#include "sense/touch/device/link_events.h"

constexpr LinkEvent kRequestRefused{18, 5}, kBadBlock{20, 7}, kAcknowledged{27}, kSequenceBegins{28, 11},
    kSequenceGoesOn{33}, kBlockOverrun{34, 17};
constexpr LinkEvent kTapTold{30, 13}, kSwipeTold{31, 14}, kHoldTold{32, 15}, kGestureTold{29, 12};
