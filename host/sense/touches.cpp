#include "host/sense/touches.h"

#include <algorithm>
#include <array>
#include <numeric>

#include "common/reader.h"
#include "sense/touch/contacts/contact_report.h"

namespace host {

std::optional<Touches> parse_touches(const SensingReport& report) {
  Reader reader(std::as_bytes(std::span(report.bytes)));
  const auto header = reader.read<FrameReportHeader>();
  if (report.interface != kTouch || reader.failed()) return std::nullopt;
  if (header.report != kContactReport && header.report != kFrameReport) return std::nullopt;
  reader.read_bytes(header.image_size);
  Touches touches{.seconds = header.time / 1000.0, .contacts = {}};
  for (u32 i = 0; i < header.contacts; ++i) {
    const auto contact = reader.read<ReportedContact>();
    touches.contacts.push_back({contact.id, static_cast<ContactPhase>(contact.phase), contact.status,
                                contact.position.x / 100.0, contact.position.y / 100.0});
  }
  return reader.failed() ? std::nullopt : std::optional(touches);
}

std::optional<TouchGesture> parse_gesture(const SensingReport& report) {
  Reader reader(std::as_bytes(std::span(report.bytes)));
  const auto event = reader.read<GestureEvent>();
  if (report.interface != kTouch || reader.failed() || event.report != kGestureReport) return std::nullopt;
  return TouchGesture{.kind = static_cast<TouchGesture::Kind>(event.code),
                      .x = event.place.x / 100.0,
                      .y = event.place.y / 100.0,
                      .direction = static_cast<u8>(event.place.x),
                      .duration = event.duration / 1000.0};
}

std::optional<TouchTraceReport> parse_trace(const SensingReport& report) {
  constexpr u8 kTrace = 0x54;
  constexpr std::size_t kHead = 4;
  const SensingHost::Bytes& bytes = report.bytes;
  if (report.interface != kTouch || bytes.size() < kHead || bytes[0] != kTrace) return std::nullopt;
  return TouchTraceReport{.id = bytes[3], .kind = bytes[2], .data = {bytes.begin() + kHead, bytes.end()}};
}

IoStatus enable_gestures(SensingHost& host, bool on) {
  constexpr u8 kMode = 0xBF, kGestures = 0x70;  // mode in which the device reports taps, swipes and holds
  return host
      .set(kTouch, kMode,
           {static_cast<u8>(on ? 0x9C : 0x9D), static_cast<u8>(on ? kGestures : 1), 9, 0, 0x9D, 1, 9, 0})
      .status;
}

IoStatus calibrate_touch(SensingHost& host) {
  constexpr u16 kUnit = 4096;  // a gain of 1
  struct Calibration {
    u16 id = 0x141E, version = 1;
    u32 reserved[2] = {};
    u16 gains[4][48];
    u16 more[12] = {};
    u32 unused[42] = {};
    u32 checksum = 0;
  } calibration;
  static_assert(sizeof calibration == 592);
  for (auto& table : calibration.gains) std::ranges::fill(table, kUnit);
  std::array<u32, sizeof calibration / sizeof(u32)> words;
  std::memcpy(words.data(), &calibration, sizeof calibration);
  words.back() = ~std::accumulate(words.begin(), words.end(), u32{0});
  const auto* const bytes = reinterpret_cast<const u8*>(words.data());
  return host.set_property(kTouch, "cal-MtCl", {bytes, bytes + sizeof words});
}

}  // namespace host
