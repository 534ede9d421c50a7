// Events that only occur on the link of the clean glass.
#pragma once
#include "sense/touch/device/link_events.h"

constexpr LinkEvent kBadEventChecksum{20, 7}, kCleanGlassPacketNotAcknowledged{26},
    kCleanGlassPacketAcknowledged{27}, kEventTooLong{34, 17};
// Counters of acknowledged packets, indexed by CleanGlassPacket::status.
constexpr LinkEvent kCleanGlassPacketsAcknowledged[] = {{33}, {28, 11}, {29, 12}};
constexpr LinkEvent kGestureEvents[] = {{30, 13}, {31, 14}, {32, 15}};
