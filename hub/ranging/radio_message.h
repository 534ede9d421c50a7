// Messages between the hub and the ranging radio. They have up to 48 bytes; longer messages are sent in fragments. Each
// message begins with a header word. In responses and events, the header is followed by a status and the session.
#pragma once
#include <cmath>

#include "common/fields.h"
#include "common/reader.h"

enum RadioMessageType : u32 { kRadioCommand = 1, kRadioResponse = 2, kRadioEvent = 3 };

union RhuneRadioMessageHeader {
  u32 word = 0;
  Field32<0, 9> id;
  Field32<10, 13> group;  // 4 for messages about the transport of other messages, otherwise 0
  Field32<14, 15> type;
  Bit32<16> is_multipart;
  Bit32<17> is_continued;  // set in all fragments between the first and the last
  Bit32<18> is_last;

  static RhuneRadioMessageHeader of(std::span<const std::byte> message) {
    return {Reader(message).read<u32>()};
  }
  bool is_first_fragment() const { return !is_multipart || (!is_continued && !is_last); }
  bool is_last_fragment() const { return !is_multipart || is_last; }
};
constexpr u32 radio_message(RadioMessageType type, u32 id) { return type << 14 | id; }

constexpr u32 kMaxRadioMessageSize = 48;
constexpr u32 kTransportGroupId = 4;

enum RadioMessageId : u32 {  // ids of commands and their responses
  kRadioHello = 0x00,
  kDisableRanging = 0x03,
  kRadioSleep = 0x06,
  kRadioPowerStatistics = 0x09,
  kEnablePeerToPeerRanging = 0x10,
  kEnablePointToShareRanging = 0x11,
  kRadioMacAddress = 0x12,
  kUpdateSharedSession = 0x14,  // updates a running session when its peer sends a Bluetooth advertisement
  kRadioLowPowerEmission = 0x24,
  kEnableGeneralizedRanging = 0x25,
  kEnableGeneralizedNDRanging = 0x26,
  kUpdateGeneralizedSession = 0x27,
  kRadioSessionData = 0x28,
  kRadioSubrate = 0x29,
  kEnableFiraRanging = 0x40,
  kEnableKeyBasedRanging = 0x50,
  kRadioGetKey = 0x51,
  kRadioSetKey = 0x52,
  kRadioCapabilities = 0x53,
  kRadioDeleteKeys = 0x57,
  kRadioTest = 0x100,
};
enum RadioSessionType : u8 {
  kKeyBasedSession = 16,
  kPeerToPeerSession = 17,
  kSharedSession = 20,
  kGeneralizedSession = 22,
  kGeneralizedNDSession = 23,
  kFiraSession = 24,
};
constexpr bool enables_ranging(u32 id) {
  return id == kEnablePeerToPeerRanging || id == kEnablePointToShareRanging ||
         id == kEnableGeneralizedRanging || id == kEnableGeneralizedNDRanging || id == kEnableFiraRanging ||
         id == kEnableKeyBasedRanging;
}

enum RadioEventId : u32 {
  kSubrateChanged = 0x29,
  kKeyCreated = 0x51,
  kInitiatorBlockComplete = 0x54,
  kResponderBlockComplete = 0x55,
  kKeyChanged = 0x56,
  kRangeResult = 0x201,
  kRangingComplete = 0x203,
  kRangeDebugResult = 0x204,
  kUnknownEvent205 = 0x205,
  kMSFComplete = 0x206,
  kSSFComplete = 0x207,
  kSharedSessionUpdated = 0x208,
  kUnknownEvent209 = 0x209,
  kBluetoothTime = 0x20A,
  kPeerTimestamp = 0x20C,
  kArrivalAngleData = 0x20E,
  kArrivalTimeData = 0x20F,
  kGeneralizedSessionUpdated = 0x213,
  kApplicationPayload = 0x214,
};
enum RadioTransportId : u32 { kFragmentAck = 1, kTransportError = 2 };

enum RadioStatus : u16 {
  kRadioOk = 0,
  kRadioBusy = 6,
  kRadioSyncTimeout = 13,
  kRadioNoSignal = 14,
  kRadioStopped = 15,
  kRadioCompleted = 17,
  kRadioYielded = 20,
  kRadioWrongSyncWord = 22,
  kRadioTooLate = 23,
  kRadioSameSubrate = 69,  // the session already has the requested subrate
  kRadioSequenceExhausted = 73,
};
// Returns whether this version of the radio's firmware defines the status.
constexpr bool is_known_radio_status(u16 status) {
  return status <= 36 || status == 39 || status == 45 || status == 46 || (status >= 48 && status <= 80);
}

struct [[gnu::packed]] DisableRangingCommand {
  u32 header = radio_message(kRadioCommand, kDisableRanging);
  u16 session;
  u8 is_final;  // whether the session will not be started again
};

struct [[gnu::packed]] RadioTransportMessage {
  u32 header;
  u16 status;
  u32 about;  // the header of the message to which this message refers
};

constexpr double kRadioTicksPerMicrosecond = 38.4;
inline s64 to_radio_ticks(double microseconds) {
  return std::llround(microseconds * kRadioTicksPerMicrosecond);
}

struct [[gnu::packed]] RangeResultEvent {
  u32 header = radio_message(kRadioEvent, kRangeResult);
  u16 status = kRadioOk;
  u16 session;
  u8 session_type;
  u64 time;         // time of the measurement, in ticks of the radio's clock
  u32 millimetres;  // the hub forwards this field and the following ones unchanged
};
struct [[gnu::packed]] RangeCompleteEvent {
  u32 header = radio_message(kRadioEvent, kRangingComplete);
  u16 status = kRadioOk;
  u16 session;
  u16 reason;  // a RadioStatus
};
