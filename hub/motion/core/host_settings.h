// State of the charger. Other components send it to the motion service, which passes it to the modules.
#pragma once
#include "common/types.h"

struct ChargeStatus {
  u8 is_connected;
  u32 is_charging;
};
struct BatteryChargePath {
  u64 currents[2];
  u32 path;
};
