// What has happened on the link to the touch controller. The host reads `tulvo_link_stats`; the longer `_zembla_log` is for
// the developer with a debugger.
#pragma once
#include "common/saturating.h"

struct LinkEvent {
  static constexpr u8 kNone = 0xFF;
  u8 log, statistics = kNone;  // places
};

constexpr LinkEvent kBadReplyChecksum{5, 0}, kForeignClass{6, 2}, kForeignType{7, 2}, kLongReply{8, 2},
    kReservedUsed{9, 2}, kOtherSequence{10, 1}, kOtherCommand{11, 2}, kReplied{25};
constexpr LinkEvent kRequestRefused{18, 5}, kRequestFailed{19, 6};
constexpr LinkEvent kBadBlock{20, 7}, kUnknownAcknowledgement{21, 8}, kPlainGap{22, 9},
    kAcknowledgedGap{23, 10}, kNotified{24}, kAcknowledged{27}, kSequenceBegins{28, 11}, kSequenceGoesOn{33},
    kBlockOverrun{34, 17};
constexpr LinkEvent kTapTold{30, 13}, kSwipeTold{31, 14}, kHoldTold{32, 15}, kGestureTold{29, 12};

extern Saturating _zembla_log[35], tulvo_link_stats[18];
constexpr u32 kSwitchFailed = 16;  // in the latter alone

inline void count(LinkEvent event) {
  ++_zembla_log[event.log];
  if (event.statistics != LinkEvent::kNone) ++tulvo_link_stats[event.statistics];
}
