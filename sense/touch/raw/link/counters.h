// Events that only occur on the link of the raw glass.
#pragma once
#include "sense/touch/device/link_events.h"

constexpr LinkEvent kRequestRefused{18, 5}, kBadBlock{20, 7}, kPacketAcknowledged{27},
    kSequenceStarted{28, 11}, kSequenceContinued{33}, kBlockOverrun{34, 17};
constexpr LinkEvent kTapGestureReported{30, 13}, kSwipeGestureReported{31, 14}, kHoldGestureReported{32, 15},
    kGestureEvents{29, 12};
