// What has happened on the link to the touch controller.
#pragma once
#include "common/saturating.h"

struct CleanLinkEvent {
  static constexpr u8 kNone = 0xFF;
  u8 log, statistics = kNone;  // places
};
constexpr CleanLinkEvent kBadReplyChecksum{5, 0}, kForeignHeader{6, 2}, kForeignType{7, 2}, kLongReply{8, 2},
    kForeignMark{9, 2}, kOtherSequence{10, 1}, kOtherCommand{11, 2}, kRequestFailed{19, 6}, kBadEvent{20, 7},
    kUnknownAcknowledgement{21, 8}, kPlainGap{22, 9}, kAcknowledgedGap{23, 10}, kNotified{24}, kReplied{25},
    kPlainEvent{26}, kEventToAcknowledge{27}, kLongEvent{34, 17};
constexpr CleanLinkEvent kAcknowledgedAs[] = {{33}, {28, 11}, {29, 12}};  // by status
constexpr CleanLinkEvent kGestureTold[] = {{30, 13}, {31, 14}, {32, 15}};

extern Saturating _zembla_log[35], clean_link_statistics[35], clean_touch_statistics[18];
constexpr u32 kSwitchFailed = 16;

inline void count(CleanLinkEvent event) {
  ++_zembla_log[event.log];
  if (event.statistics != CleanLinkEvent::kNone) ++clean_link_statistics[event.statistics];
}
