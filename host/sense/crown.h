// What the crown's device reports, as the host reads it.
#pragma once
#include <optional>

#include "host/sense/sensing_host.h"

namespace host {

// Nothing: it is another report.
struct CrownTurn {
  int steps;       // since the last one; 200 make a turn
  double seconds;  // that they took
  bool is_held;    // the crown is pressed, which turns nothing
};
std::optional<CrownTurn> crown_turn(const SensingReport& report);

struct CrownOrientation {
  int steps;        // of the turn that tells how the watch is worn
  double duration;  // seconds
};
std::optional<CrownOrientation> crown_orientation(const SensingReport& report);

// The crown is of use once its device has what the host keeps for it.
enum class CrownUse : u8 { none, turns, orientation, registers };
IoStatus use_crown(SensingHost& host, CrownUse use);

}  // namespace host
