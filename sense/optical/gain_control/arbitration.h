// Combines the settings of all algorithms that use the same measurement.
#pragma once
#include <span>

#include "sense/optical/gain_control/settings.h"

struct AgcSampleSettings {
  u16 code;
  AgcSettings settings;
};
enum AgcClientEvent : u32 { kClientLeft, kClientJoined, kClientIgnoresOthers, kClientReenabled };

// Called when a client joins or leaves. `active` has a bit for each client that uses gain control.
void agc_arbitrate(u32 client, u32 mode, u32 active);
std::span<const AgcSampleSettings> agc_arbitrated_settings();
