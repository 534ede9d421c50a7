// Touches as the host's driver reads them from reports.
#pragma once
#include <algorithm>
#include <optional>
#include <span>

#include "host/sense/sensing_host.h"
#include "sense/touch/contacts/records.h"

namespace host {

struct Contact {
  u8 id;
  ContactClass contact_class;
  ContactStatus status;
  double x, y;  // millimetres from the first node
};
struct Touches {
  double seconds;
  std::vector<Contact> contacts;
};
// Nothing if the report is another one.
std::optional<Touches> as_touches(const SensingReport& report);

struct TouchGesture {
  enum Kind : u8 { tap = 8, swipe = 9, hold = 10 } kind;
  double x, y;      // millimetres; of a tap or a hold
  u8 direction;     // of a swipe: down, up, left, right
  double duration;  // seconds
};
std::optional<TouchGesture> as_gesture(const SensingReport& report);

// What the firmware tells developers of a frame, or a piece of the records that it computes touches with.
struct TouchTraceReport {
  u8 id, kind;
  SensingHost::Bytes data;
};
std::optional<TouchTraceReport> as_trace(const SensingReport& report);

// The record of all contacts, put together from its pieces among the reports; nothing if some are missing.
template <u32 kRows>
std::optional<TouchRecord<kRows>> touch_record(std::span<const SensingReport> reports, u8 id) {
  TouchRecord<kRows> record;
  std::span bytes(reinterpret_cast<u8*>(&record), sizeof record);
  std::size_t known = 0;
  for (const SensingReport& report : reports) {
    const auto piece = as_trace(report);
    if (!piece || piece->id != id || piece->data.size() < 2) continue;
    const std::size_t offset = piece->data[0] | piece->data[1] << 8, size = piece->data.size() - 2;
    if (offset != known || offset + size > bytes.size()) return std::nullopt;
    std::ranges::copy(std::span(piece->data).subspan(2), bytes.begin() + static_cast<std::ptrdiff_t>(offset));
    known += size;
  }
  return known == bytes.size() ? std::optional(record) : std::nullopt;
}

// From now on only gestures count, or all touches again.
IoStatus listen_for_gestures(SensingHost& host, bool on);

// Until it has the amplification of its glass, the firmware sees no touches.
IoStatus calibrate_touch(SensingHost& host);

}  // namespace host
