// What the hub and the ranging radio say to each other: messages of up to 48 bytes, longer ones in fragments. Each begins
// with a header word; answers and events go on with a status and the session that they are about.
#pragma once
#include "common/fields.h"

enum RadioMessageType : u32 { kRadioCommand = 1, kRadioResponse = 2, kRadioEvent = 3 };

union RhuneRadioMessageHeader {
  u32 word = 0;
  Field32<0, 9> id;
  Field32<10, 13> group;  // 0, or 4 for messages about the transport of others
  Field32<14, 15> type;
  Bit32<16> is_multipart;
  Bit32<17> is_continued;  // set in the fragments between the first and the last
  Bit32<18> is_last;

  bool begins() const { return !is_multipart || (!is_continued && !is_last); }
  bool ends() const { return !is_multipart || is_last; }
};
constexpr u32 radio_message(RadioMessageType type, u32 id) { return type << 14 | id; }

constexpr u32 kLongestRadioMessage = 48;
constexpr u32 kTransportGroup = 4;

enum RadioMessageId : u32 {  // of commands and their responses
  kRadioHello = 0x00,
  kRangeDisable = 0x03,
  kRangeEnablePeerToPeer = 0x10,
  kRangeEnablePointToShare = 0x11,
  kRangeEnableGeneralized = 0x25,
  kRangeEnableGeneralizedND = 0x26,
  kRangeEnableFira = 0x40,
  kRangeEnableKeyBased = 0x50,
};
constexpr bool is_range_enable(u32 id) {
  return id == kRangeEnablePeerToPeer || id == kRangeEnablePointToShare || id == kRangeEnableGeneralized ||
         id == kRangeEnableGeneralizedND || id == kRangeEnableFira || id == kRangeEnableKeyBased;
}

enum RadioEventId : u32 { kRangeResult = 0x201, kRangeComplete = 0x203 };
enum RadioTransportId : u32 { kFragmentAnswer = 1, kTransportError = 2 };

enum RadioStatus : u16 {
  kRadioOk = 0,
  kRadioSyncTimeout = 13,
  kRadioNothingHeard = 14,
  kRadioCompleted = 17,
  kRadioYielded = 20,
  kRadioWrongSync = 22,
};
// Others are from a firmware that this one does not know.
constexpr bool is_known_radio_status(u16 status) {
  return status <= 36 || status == 39 || status == 45 || status == 46 || (status >= 48 && status <= 80);
}

struct [[gnu::packed]] RangeDisable {
  u32 header = radio_message(kRadioCommand, kRangeDisable);
  u16 session;
  u8 is_final;  // the session does not come back
};

struct [[gnu::packed]] RadioTransportMessage {
  u32 header;
  u16 status;
  u32 about;  // the header of the message concerned
};

constexpr double kRadioTicksPerMicrosecond = 38.4;

struct [[gnu::packed]] RangeResultEvent {
  u32 header = radio_message(kRadioEvent, kRangeResult);
  u16 status = kRadioOk;
  u16 session;
  u8 session_type;
  u64 time;         // of the radio
  u32 millimetres;  // the hub hands on whatever follows the time
};
struct [[gnu::packed]] RangeCompleteEvent {
  u32 header = radio_message(kRadioEvent, kRangeComplete);
  u16 status = kRadioOk;
  u16 session;
  u16 reason;  // a RadioStatus
};
