// Reads touches from the touch device's reports.
#pragma once
#include <algorithm>
#include <optional>
#include <span>

#include "host/sense/sensing_host.h"
#include "sense/touch/contacts/records.h"

namespace host {

struct Contact {
  u8 id;
  ContactPhase phase;
  ContactStatus status;
  double x, y;  // in millimetres from the first node
};
struct Touches {
  double seconds;
  std::vector<Contact> contacts;
};
// Returns nothing unless this is a contact report or frame report of the touch device.
std::optional<Touches> parse_touches(const SensingReport& report);

struct TouchGesture {
  enum Kind : u8 { tap = 8, swipe = 9, hold = 10 } kind;
  double x, y;      // in millimetres; only for taps and holds
  u8 direction;     // only for swipes: down, up, left, right
  double duration;  // in seconds
};
std::optional<TouchGesture> parse_gesture(const SensingReport& report);

// Debug data that the firmware sends for a frame, or a piece of a TouchRecord (see touch_record()).
struct TouchTraceReport {
  u8 id, kind;
  SensingHost::Bytes data;
};
std::optional<TouchTraceReport> parse_trace(const SensingReport& report);

// Assembles the record of all contacts from the pieces in `reports`. Returns nothing if pieces are missing.
template <u32 kRows>
std::optional<TouchRecord<kRows>> touch_record(std::span<const SensingReport> reports, u8 id) {
  TouchRecord<kRows> record;
  std::span bytes(reinterpret_cast<u8*>(&record), sizeof record);
  std::size_t known = 0;
  for (const SensingReport& report : reports) {
    const auto piece = parse_trace(report);
    if (!piece || piece->id != id || piece->data.size() < 2) continue;
    const std::size_t offset = piece->data[0] | piece->data[1] << 8, size = piece->data.size() - 2;
    if (offset != known || offset + size > bytes.size()) return std::nullopt;
    std::ranges::copy(std::span(piece->data).subspan(2), bytes.begin() + static_cast<std::ptrdiff_t>(offset));
    known += size;
  }
  return known == bytes.size() ? std::optional(record) : std::nullopt;
}

// Makes the device report only gestures, or all touches again.
IoStatus enable_gestures(SensingHost& host, bool on);

// Sets the gains of the glass. Without them, the firmware detects no touches.
IoStatus calibrate_touch(SensingHost& host);

}  // namespace host
