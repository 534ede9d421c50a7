// The packets between the firmware and the touch controller of the clean glass. All have the same size.
#pragma once
#include <algorithm>
#include <cstring>
#include <span>

#include "sense/platform/dock/packet.h"

struct CleanGlassPacket {
  static constexpr u32 kMaxPayloadSize = 272;
  enum TransferPhase : u8 { write = 0xAA, read = 0x33 };
  enum Type : u8 { reply = 1, event = 2, event_to_acknowledge = 3 };
  // For events that have to be acknowledged: whether the event continues or begins a sequence, or reports a gesture.
  enum EventStatus : u8 { kSequenceContinuation = 0, kSequenceStart = 1, kGesture = 2 };
  enum ReplyStatus : u8 {
    kOk = 0,
    kError = 1,
    kNotReady = 2,
    kNotPermitted = 4,
    kUnsupported = 5,
    kBadArgument = 6
  };
  static constexpr u8 kAcknowledgedFlag = 0x80;  // is added to an event's status to acknowledge the event

  TransferPhase phase;
  u8 is_event;
  u8 marks[2] = {0xCC, 1};
  u8 unused[24] = {};
  u8 header_size = 8;
  Type type;
  u16 length;  // length of the payload
  u8 sequence = 0;
  u8 one = 1;
  u8 is_get = 0;
  u8 status = 0;
  u8 payload[kMaxPayloadSize] = {};
  u32 checksum = 0;  // checksum of the header and the payload

  u32 expected_checksum() const {
    DockChecksum sum;
    sum.add({&header_size, offsetof(CleanGlassPacket, checksum) - offsetof(CleanGlassPacket, header_size)});
    return sum.value();
  }
  void set_content(std::span<const u8> bytes) {
    length = static_cast<u16>(bytes.size());
    std::ranges::fill(payload, u8{0});
    std::ranges::copy(bytes, payload);
    checksum = expected_checksum();
  }
  std::span<const u8> content() const {
    return std::span(payload).first(std::min<u32>(length, kMaxPayloadSize));
  }
};
static_assert(sizeof(CleanGlassPacket) == 312 && offsetof(CleanGlassPacket, payload) == 36);
