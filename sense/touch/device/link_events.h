// Events on the link to the touch controller. They are counted in link_statistics(), and in more detail in
// `_zembla_log`.
#pragma once
#include "sense/touch/device/kind.h"

struct LinkEvent {
  static constexpr u8 kNone = 0xFF;
  u8 log, statistics = kNone;  // indices of the event's counters
};

constexpr LinkEvent kBadReplyChecksum{5, 0}, kWrongPacketHeader{6, 2}, kWrongPacketType{7, 2},
    kReplyTooLong{8, 2}, kWrongPacketMarker{9, 2}, kWrongSequenceNumber{10, 1}, kWrongCommand{11, 2},
    kRequestFailed{19, 6}, kUnknownAcknowledgement{21, 8}, kGapInUnacknowledgedPackets{22, 9},
    kGapInAcknowledgedPackets{23, 10}, kNotificationReceived{24}, kReplyReceived{25};
// Index in link_statistics(): the link could not be switched on or off.
constexpr u32 kLinkSwitchFailureCounterIndex = 16;

extern SaturatingCounter _zembla_log[35];

inline void count(LinkEvent event) {
  ++_zembla_log[event.log];
  if (event.statistics != LinkEvent::kNone) ++link_statistics()[event.statistics];
}
