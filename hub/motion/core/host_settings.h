// State of the charger that other components set at the motion service, and that the service passes on to the modules.
#pragma once
#include "common/types.h"

struct ChargeStatus {
  u8 is_connected;
  u32 is_charging;
};
struct ChargePath {
  u64 currents[2];
  u32 path;
};
