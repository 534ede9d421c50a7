// The touch reports to the host: a header, followed by a record for each contact.
//
// While the device only reports gestures, the host may get no report that a finger was lifted. When the device reports
// contacts again, its first report contains only those that are still on the glass.
//
// If the touch controller does not answer, the firmware requests a reset of it, which only the host can perform: kComm
// sends the report {0xA0, kTouch, 0xA7}. When the controller has restarted, the device sends {0x60, 0x10, 0, 0}. All
// its settings have their default values then, so the host has to send them again. It must also discard all contacts,
// since it may get no report that their fingers were lifted.
//
// A palm or a sleeve that covers the glass is reported in every frame. On the raw glass, this is also true while the
// device only reports gestures. There, it ends after eleven seconds, when the firmware regards the object as a part of
// the glass.
//
// The firmware of the raw glass cannot detect a finger that is on the glass while it measures the values of the
// untouched glass. It reports the finger as lifted, and ignores all touches until nothing has touched the glass for 0.3
// seconds. This happens if the device starts, if the host changes whether it expects a hand (request 0xA8), if the host
// requests a new measurement (0xA0), and in the first 0.3 seconds after the removal of an object that has covered the
// glass for more than eleven seconds. After a shorter cover, such as a palm, the firmware measures the untouched glass
// between 0.2 and 0.7 seconds after the removal, and can ignore a touch that begins then.
//
// Two fingers that are less than about 10 mm apart are reported as one contact. On the raw glass, they can also be
// ignored, because together they are larger than a fingertip. Three fingers can cover so much of either glass that they
// are reported as a palm.
//
// The device only reports touches after its DeviceStateChange, one second after the host has started it. Before that,
// it can answer requests for the description of the glass (0xD9, 0xDB and 0xDE) with zeros or without data.
//
// The device waits until the touch controller has announced its own start. If the host restarts only this firmware, it
// must therefore reset the controller as well. Until then, DeviceStateChange says that the device does not work.
//
// Requests that the device does not handle itself are answered by the touch controller. If the controller of the raw
// glass refuses one, the answer's status is only the low byte of the IoStatus, such as 0xE2 for not_permitted.
//
// On the raw glass, a touch that begins within a millimetre of the top or bottom edge can have the phase `accepted` in
// its first report, without `just_accepted` before it.
//
// When a finger has left the glass, a report contains its contact with the phase `lifted`. The next report can contain
// the contact once more, with the phase `none`. There are three exceptions:
//
// - While the host sleeps for several seconds, reports can be lost, also the one with `lifted`. The latest report still
//   shows which fingers are on the glass.
// - When a palm covers the glass, the next report contains no contacts. The palm's contact follows, and can have the
//   same id as one of the fingers.
// - On the raw glass, the contact of a finger that has made a gesture ends with the phase `just_released`, even if the
//   host disables gestures before the finger leaves the glass. Only after a tap, the phase `lifted` precedes it.
//
// If a finger leaves the glass slowly, reports can also contain a second contact with the phase `none` at an old
// position, although nothing has touched the glass there. If its id has not been used since the device's start or since
// a palm, this contact has the phase `lifted`, the status `none` and the position (0, 0) at first. The host should
// therefore ignore `lifted` for a contact that no earlier report contains.
#pragma once
#include "sense/touch/contacts/records.h"

enum TouchReport : u8 {
  kImageReport = 0x43,
  kContactReport = 0x44,
  kFrameReport = 0x45,
  kGestureReport = 0x60
};

#pragma pack(push, 1)
struct FrameReportHeader {
  u8 report = kContactReport;
  u8 frame_number;
  u16 format = 0x0219;
  u32 time;  // in milliseconds; wraps around every 50 days, which splits a touch in two
  u8 frame_flags;
  u8 reserved0 = 0;
  u8 image_setting;
  u8 reserved1[3] = {};
  u16 image_size = 0;
  u8 contacts = 0;
  u8 contact_size = 30;
  u16 reserved2 = 0;
  u16 flags;  // see ContactFlags
  u16 reserved3 = 0;
  u8 activity = 0;
};
#pragma pack(pop)
static_assert(sizeof(FrameReportHeader) == 25);

// A touch that wakes the display. A report with its contact follows. Touches that began before the host enabled gestures,
// or while a palm covered the glass, make no gestures.
//
// Fast swipes are only reported if they are long, because the firmware needs at least five frames to recognise a swipe,
// and frames are 17 ms apart. A vertical swipe needs 18 mm at 100 mm/s, 20 mm at 200 mm/s and 26 mm at 300 mm/s. A
// horizontal one needs 2 mm more, so the glass is too narrow for those above 200 mm/s.
#pragma pack(push, 1)
struct GestureEvent {
  enum Code : u8 { kTap = 8, kSwipe = 9, kHold = 10 };

  u8 report = kGestureReport;
  u8 kind = 0x20;
  u8 code;
  TouchPosition place = {};  // for a swipe, its direction
  u8 one = 1;
  u8 same_code;
  u32 duration;  // from the touch to this report, in milliseconds
};
#pragma pack(pop)

struct ReportedContact {
  u8 id;
  u8 phase;  // ContactPhase
  ContactStatus status;
  u8 one = 1;
  // The firmware smooths the position of a moving finger, so it is one to two millimetres behind the finger. On clean
  // glass, the host can turn off this smoothing with request 0x9A {0x80, 0, 0, 0}.
  TouchPosition position;
  s16 velocity_x, velocity_y;  // in 1/8 mm/s
  s16 major, minor;            // length and width, in 1/100 mm
  u16 orientation;             // angle between the x axis and the long axis; a full turn is 65536
  s16 strength, density;
  // Contain TouchTrack::host_value and TouchTrack::flags, at different positions for the two kinds of glass.
  u16 last_words[4] = {};
};
static_assert(sizeof(ReportedContact) == 30);

ReportedContact reported_contact(const TouchGrid& grid, const TouchTrack& track);
TouchPosition clamp_to_glass(const TouchGrid& grid, TouchPosition position);

// Decides whether the contacts of a frame have to be reported.
class ContactReportFilter {
 public:
  // `enabled_reasons` is the host's setting TouchSettings::changes.
  bool should_send(u16 flags, bool has_contacts, u8 enabled_reasons);
  // Call after an attempt to send a report. If the link to the host had no room for it, the next frame is reported in
  // any case.
  void record_send_attempt(bool is_sent, u16 flags) {
    has_unsent_report_ = !is_sent;
    if (is_sent) flags_ = static_cast<u8>(flags);
  }
  bool has_unsent_report() const { return has_unsent_report_; }

 private:
  bool has_unsent_report_ = false;
  u8 changes_ = 0, flags_ = 0;
};
