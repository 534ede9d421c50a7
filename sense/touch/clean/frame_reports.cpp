#include "sense/touch/clean/frame_reports.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "common/writer.h"
#include "sense/touch/clean/state.h"
#include "sense/touch/contacts/contact_report.h"
#include "sense/touch/device/log.h"
#include "sense/touch/device/settings.h"
#include "sense/touch/screening/contact_list.h"

LargeObjectLatch touch_latch;
CleanGlassImages last_images;
ReportedImage shown_image;

namespace {
constexpr u32 kMaxContacts = kTrackCount - 1, kReportSendFlags = 1;

bool tulvo_any_contact_active(TouchContacts& contacts) {
  return std::ranges::any_of(contacts.live_tracks(), is_present);
}

struct {
  ContactReportFilter gate;
  bool is_forced = false;
} reports;

// Returns whether reports must hide a large object on the glass from the host. That is necessary if the object was
// already there when the gesture mode began, and no report had mentioned it yet. It then remains hidden until it is
// gone.
bool tulvo_touch_latch_check(bool has_large_object) {
  if (!touch_latch.is_armed) return false;
  const bool is_known = !touch_latch.is_on_glass || touch_latch.is_reported;
  if (is_known || has_large_object) return !is_known;
  touch_latch.is_armed = 0;
  return false;
}

ReportedContact make_reported_contact(const TouchTrack& track) {
  constexpr u8 kEndingGesture = 8;
  ReportedContact contact = reported_contact(touch_state.grid, track);
  contact.last_words[2] = track.host_value;
  contact.last_words[3] = track.flags;
  if (track.screening.gesture == kEndingGesture) contact.phase = static_cast<u8>(ContactPhase::just_released);
  return contact;
}

u8 write_contacts(Writer& writer) {
  return ::write_contacts(touch_state.grid, touch_state.large_object, touch_state.contacts(),
                          make_reported_contact, writer);
}

// The controller's report is sent together with the contacts of the same frame. Whichever of the two arrives first is
// stored until the second one arrives.
struct {
  u8 bytes[sizeof(FrameReportHeader) + 272 + kMaxContacts * sizeof(ReportedContact)];
  u32 size = 0;  // 0 if no report is stored
  u32 time = 0;
} stored;
static_assert(sizeof stored.bytes <= kMaxContactReportSize);
struct {
  u8 bytes[kMaxContacts * sizeof(ReportedContact)];
  u32 size = 0, time = 0;
  u8 count = 0;
  bool are_waiting = false;
} frame_contacts;

// Returns which image of the glass the report contains: the controller's own image, or the measured or cleaned one that
// replaces it. Only firmware with `denoise_frame` replaces images.
ReportedImage select_reported_image() {
  constexpr u8 kSnapshot = 0x40, kDefault = 7, kShowsFrames = 2, kAsTheyAre = 0x11;
  const bool is_replaced = (touch_settings.image & ~kSnapshot) == kDefault &&
                           touch_settings.processing & kShowsFrames &&
                           touch_settings.forwarding != kAsTheyAre;
  if (!denoise_frame || !is_replaced) return kControllerImage;
  return touch_settings.remap ? kMeasuredImage : kCleanedImage;
}

void replace_image_in_stored_report() {
  const ReportedImage shown = std::exchange(shown_image, kControllerImage);
  if (shown == kControllerImage) return;
  const auto& image = shown == kCleanedImage ? last_images.cleaned : last_images.measured;
  std::memcpy(stored.bytes + sizeof(FrameReportHeader), image,
              std::min(sizeof image, stored.size - sizeof(FrameReportHeader)));
}

bool tulvo_report_gate(u16 flags, bool has_contacts) {
  const bool is_forced = std::exchange(reports.is_forced, false);
  return reports.gate.should_send(flags, has_contacts, touch_settings.changes) || is_forced;
}

void send(std::span<u8> report, u8 contacts, u32 flags) {
  FrameReportHeader header;
  std::memcpy(&header, report.data(), sizeof header);
  header.contacts = contacts;
  header.flags = touch_state.contacts().flags;
  const bool is_latched = tulvo_touch_latch_check(header.flags & kLargeObject);
  // These flags also contain a hidden object, so that the frame in which it is gone is reported.
  const bool should_send = tulvo_report_gate(header.flags, contacts);
  if (is_latched) header.flags = static_cast<u16>(header.flags & ~kLargeObject);
  if (!touch_latch.is_armed) touch_latch.is_reported = header.flags & kLargeObject;
  if (!should_send && !is_latched) return;
  std::memcpy(report.data(), &header, sizeof header);
  reports.gate.record_send_attempt(send_contact_report(report, flags), header.flags);
}

void tulvo_frame_report_flush() {
  if (!stored.size || !frame_contacts.are_waiting || stored.time != frame_contacts.time) return;
  replace_image_in_stored_report();
  stored.bytes[0] = kFrameReport;
  std::copy_n(frame_contacts.bytes, frame_contacts.size, stored.bytes + stored.size);
  frame_contacts.are_waiting = false;
  send(std::span(stored.bytes).first(std::exchange(stored.size, 0) + frame_contacts.size),
       frame_contacts.count, kReportSendFlags);
}
}  // namespace

bool has_unsent_report() { return reports.gate.has_unsent_report(); }

void update_large_object_latch(const CleanFrame& frame) {
  if (!(frame.flags & CleanFrame::kUpdateLargeObjectLatch)) return;
  auto& [is_armed, is_reported, is_on_glass] = touch_latch;
  is_on_glass = (touch_state.contacts().flags & kLargeObject) != 0;
  const bool is_gone = !is_on_glass && is_armed && is_reported;
  if (is_gone && !tulvo_any_contact_active(touch_state.contacts())) reports.is_forced = true;
  if (is_gone || (is_reported == is_on_glass && is_armed)) is_armed = 0;
}

u8 report_contacts(const CleanFrame& frame, u32 flags) {
  Writer entries(frame_contacts.bytes);
  frame_contacts.count = write_contacts(entries);
  frame_contacts.size = static_cast<u32>(entries.used());
  frame_contacts.time = frame.time;
  frame_contacts.are_waiting = touch_settings.forwarding & kImages;
  if (frame_contacts.are_waiting) {
    tulvo_frame_report_flush();
    return frame_contacts.count;
  }
  u8 bytes[sizeof(FrameReportHeader) + sizeof frame_contacts.bytes];
  Writer writer(bytes);
  writer.write(FrameReportHeader{.frame_number = frame.number,
                                 .time = frame.time,
                                 .frame_flags = frame.for_host[0],
                                 .reserved0 = frame.for_host[1],
                                 .image_setting = frame.for_host[2],
                                 .reserved1 = {frame.for_host[3]},
                                 .flags = 0,
                                 .activity = frame.scans});
  writer.write_as_much_as_fits(frame_contacts.bytes, frame_contacts.size);
  send(std::span(bytes).first(writer.used()), frame_contacts.count, flags);
  return frame_contacts.count;
}

void handle_controller_report(std::span<const u8> packet, u32 flags) {
  const bool has_contacts = touch_settings.forwarding & kContacts;
  if (!(touch_settings.forwarding & kImages) || packet.size() < sizeof(FrameReportHeader)) return;
  shown_image = select_reported_image();
  if (has_contacts || shown_image != kControllerImage) {
    FrameReportHeader header;
    std::memcpy(&header, packet.data(), sizeof header);
    stored.size = static_cast<u32>(std::min(sizeof header + header.image_size, packet.size()));
    stored.time = header.time;
    std::copy_n(packet.begin(), stored.size, stored.bytes);
  }
  if (has_contacts) tulvo_frame_report_flush();
  if (has_contacts ? packet[0] == kFrameReport : shown_image == kControllerImage)
    tulvo_iface_xfer(packet.data(), static_cast<u32>(packet.size()), flags);
}

void report_image() {
  if (!stored.size || shown_image == kControllerImage) return;
  replace_image_in_stored_report();
  const u32 size = std::exchange(stored.size, 0);
  if (touch_settings.forwarding & kImages) tulvo_iface_xfer(stored.bytes, size, kReportSendFlags);
}
