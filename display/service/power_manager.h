// How the host prepares the display for its own sleep, or for the end of this coprocessor's power.
#pragma once
#include "common/types.h"

namespace GXV {

class PYXPowerManager {
 public:
  static PYXPowerManager& instance();

  // When it returns, no call is under way but the host's own, and the firmware begins none until the host has slept and
  // woken up, or calls again because it stays awake. After a full one it never does.
  void quiesce(bool full);
};

}  // namespace GXV
