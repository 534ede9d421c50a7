#include "sense/touch/raw/device/frame_reports.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "common/writer.h"
#include "sense/platform/interfaces/hid_device.h"
#include "sense/touch/contacts/contact_report.h"
#include "sense/touch/device/log.h"
#include "sense/touch/device/traces.h"
#include "sense/touch/raw/device/image_area.h"
#include "sense/touch/raw/device/state.h"
#include "sense/touch/raw/link/counters.h"
#include "sense/touch/screening/contact_list.h"

namespace {
constexpr u32 kMaxContacts = kTrackCount - 1;

// State that is kept between reports. In the gesture mode, reports can hide a large object from the host.
struct {
  ContactReportFilter gate;
  TouchMode mode = TouchMode::contacts;
  bool had_large_object = false;
  bool begins = false;  // the host has to be notified about the new mode
  bool hides_large_object = false;
} last;

FrameReportHeader make_report_header(const FrameToReport& report) {
  const auto& [frame, packet, changes, mode, flags] = report;
  const u32 learned =
      tulvo_trace_select == kBaselineImagesTrace ? changes.learned << 4 | changes.updated_drift << 2 : 0;
  return {.frame_number = frame.header.number,
          .time = frame.header.time,
          .frame_flags = static_cast<u8>(frame.header.flags | learned),
          .image_setting = touch_settings.image,
          .flags = touch_state.contacts().flags,
          .activity = static_cast<u8>(touch_state.contacts().screening.activity_level)};
}

Gesture gesture_of(const TouchTrack* track) {
  return track ? static_cast<Gesture>(track->screening.gesture) : Gesture::none;
}

ReportedContact make_reported_contact(const TouchTrack& track, bool is_for_gesture) {
  ReportedContact contact = reported_contact(touch_state.grid, track);
  contact.last_words[1] = track.host_value;
  contact.last_words[2] = track.flags;
  const Gesture gesture = gesture_of(&track);
  if (is_for_gesture &&
      (gesture == Gesture::tapped || gesture == Gesture::swiped || gesture == Gesture::held)) {
    contact.phase = static_cast<u8>(ContactPhase::just_accepted);
    contact.position = clamp_to_glass(touch_state.grid, track.accepted_at);
  }
  if (!is_for_gesture && gesture == Gesture::ending)
    contact.phase = static_cast<u8>(ContactPhase::just_released);
  return contact;
}

u8 tulvo_contacts_report_fill(bool is_for_gesture, Writer& writer) {
  TouchContacts& contacts = touch_state.contacts();
  if (touch_state.stages & kGestureStage &&
      gesture_of(touch_state.gestures.selected_contact(contacts)) == Gesture::none)
    return 0;
  return write_contacts(
      touch_state.grid, touch_state.large_object, contacts,
      [&](const TouchTrack& track) { return make_reported_contact(track, is_for_gesture); }, writer);
}

void report_gesture(const FrameToReport& report, FrameReportHeader header) {
  constexpr u32 kTapBit = 1 << 12, kSwipeBit = 1 << 13, kHoldBit = 1 << 14;
  TouchContacts& contacts = touch_state.contacts();
  const TouchTrack* const track = touch_state.gestures.selected_contact(contacts);
  const auto event = [&]() -> std::pair<GestureEvent::Code, u32> {
    switch (gesture_of(track)) {
      case Gesture::tapped: return {GestureEvent::kTap, kTapBit};
      case Gesture::swiped: return {GestureEvent::kSwipe, kSwipeBit};
      case Gesture::held: return {GestureEvent::kHold, kHoldBit};
      default: return {};
    }
  }();
  if (!(touch_settings.mode.word & event.second)) return;
  if (event.first == GestureEvent::kTap)
    count(kTapGestureReported);
  else if (event.first == GestureEvent::kSwipe)
    count(kSwipeGestureReported);
  else
    count(kHoldGestureReported);
  count(kGestureEvents);
  u8 bytes[sizeof(GestureEvent) + sizeof header + kMaxContacts * sizeof(ReportedContact)] = {};
  Writer writer(bytes);
  const TouchPosition direction{track->screening.direction, 0};
  writer.write(GestureEvent{.code = event.first,
                            .place = event.first == GestureEvent::kSwipe ? direction : track->position,
                            .same_code = event.first,
                            .duration = report.frame.header.time - track->accept_time});
  header.report = kContactReport;
  header.contacts = 1;
  writer.write(header);
  tulvo_contacts_report_fill(true, writer);
  constexpr u32 kSize = sizeof(GestureEvent) + sizeof header + sizeof(ReportedContact);
  tulvo_iface_xfer(bytes, kSize, kSendNotification);
}

// From the beginning of the gesture mode, reports hide large objects until there is none on the glass. If an object is
// already there when the mode begins, one more report mentions it before it is hidden.
void update_large_object_hiding(TouchMode mode, bool has_large_object) {
  if (mode != std::exchange(last.mode, mode)) {
    const bool is_gesture_mode = mode == TouchMode::gestures;
    if (!last.had_large_object)
      last.hides_large_object = is_gesture_mode;
    else if (is_gesture_mode)
      last.begins = true;
  }
  last.had_large_object = has_large_object;
}

bool is_report_requested(const FrameToReport& report, Gesture gesture, bool had_large_object) {
  constexpr u8 kEveryFrame = 1 << 4;
  if (report.mode != TouchMode::gestures) return true;
  return (report.frame.has_image_pair() && touch_settings.changes & kEveryFrame) ||
         gesture != Gesture::none || last.begins || last.had_large_object || had_large_object ||
         last.gate.has_unsent_report();
}

void report_contacts(const FrameToReport& report, FrameReportHeader header, Gesture gesture) {
  static u8 bytes[sizeof header + kImageAreaSize + kMaxContacts * sizeof(ReportedContact)];
  static_assert(sizeof bytes <= kMaxContactReportSize);
  Writer writer(bytes);
  writer.write(header);
  if (touch_settings.forwarding & kImages) {
    header.report = kFrameReport;
    header.image_size = kImageAreaSize;
    writer.write(tulvo_frame_area_fill(report.packet));
  }
  header.contacts = tulvo_contacts_report_fill(false, writer);
  bool is_forced = last.begins || gesture != Gesture::none;
  // These flags also contain a hidden object, so that the frame in which it is gone is reported.
  const u16 flags = header.flags;
  if (last.hides_large_object) {
    if (header.flags & kLargeObject) {
      header.flags = static_cast<u16>(header.flags & ~kLargeObject);
      is_forced = true;
    } else if (!last.begins) {
      last.hides_large_object = false;
    }
  }
  std::memcpy(bytes, &header, sizeof header);
  if (last.gate.should_send(flags, header.contacts, touch_settings.changes) || is_forced) {
    last.gate.record_send_attempt(send_contact_report(std::span(bytes).first(writer.used()), report.flags),
                                  header.flags);
  }
  if (std::exchange(last.begins, false)) last.hides_large_object = true;
}
}  // namespace

void tulvo_frame_report_send(const FrameToReport& report) {
  // With this value of `remap`, only frames with a complete pair of images are reported; with higher values, none.
  constexpr u8 kOnlyProcessed = 1;
  const u8 wanted = touch_settings.forwarding, remap = touch_settings.remap;
  const bool is_processed = report.frame.has_image_pair(), had_large_object = last.had_large_object;
  update_large_object_hiding(report.mode, touch_state.contacts().flags & kLargeObject);
  FrameReportHeader header = make_report_header(report);
  const Gesture gesture = gesture_of(touch_state.gestures.selected_contact(touch_state.contacts()));
  if (wanted & (kImages | kContacts) && gesture != Gesture::none) report_gesture(report, header);

  if (remap && !(is_processed && remap == kOnlyProcessed)) return;
  if (wanted & kContacts) {
    if (is_report_requested(report, gesture, had_large_object)) report_contacts(report, header, gesture);
  } else if (wanted == kImages) {
    u8 bytes[sizeof header + kImageAreaSize];
    header.report = kImageReport;
    header.image_size = kImageAreaSize;
    Writer writer(bytes);
    writer.write(header);
    writer.write(tulvo_frame_area_fill(report.packet));
    tulvo_iface_xfer(bytes, sizeof bytes, report.flags);
  }
}
