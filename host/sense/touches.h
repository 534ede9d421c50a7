// Touches as the host's driver reads them from reports.
#pragma once
#include <optional>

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

// From now on only gestures count, or all touches again.
IoStatus listen_for_gestures(SensingHost& host, bool on);

// Until it has the amplification of its glass, the firmware sees no touches.
IoStatus calibrate_touch(SensingHost& host);

}  // namespace host
