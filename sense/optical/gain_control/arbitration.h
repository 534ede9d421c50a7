// Several algorithms use the same measurements: for each one, the settings that all of them can live with.
#pragma once
#include <span>

#include "sense/optical/gain_control/settings.h"

struct AgcEntry {
  u16 key;
  AgcSettings settings;
};
enum AgcMode : u32 { kClientLeaves, kClientJoins, kClientAlone, kClientTunesAgain };

// For the client that joins or leaves; `active` has a bit for each that uses gain control now.
void agc_arbitrate(u32 client, u32 mode, u32 active);
std::span<const AgcEntry> agc_entries();
