// Reads the reports of the crown's device.
#pragma once
#include <optional>

#include "host/sense/sensing_host.h"

namespace host {

// The contents of the crown's reports. parse_crown_rotation() and parse_crown_orientation() return nothing if a report
// is of another kind.
struct CrownRotation {
  int steps;       // since the previous report; 200 steps are a full turn
  double seconds;  // since the previous report, including any rest before the first step
  bool is_held;    // whether the crown is pressed
};
std::optional<CrownRotation> parse_crown_rotation(const SensingReport& report);

struct CrownOrientation {
  // Number of steps that the crown was turned; the sign gives the direction.
  int steps;
  double duration;  // in seconds
};
std::optional<CrownOrientation> parse_crown_orientation(const SensingReport& report);

// Starts the crown's device and selects what it does. Set the device's properties first.
enum class CrownMode : u8 { none, rotation, orientation, registers };
IoStatus set_crown_mode(SensingHost& host, CrownMode mode);

}  // namespace host
