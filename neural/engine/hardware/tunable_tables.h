// Values of the tunables, in sets for different versions of the engine.
#pragma once
#include "neural/engine/hardware/tunables.h"

struct TunableSet {
  u32 number;
  // Settings of the neural engine, which are written again after each reset of its core.
  std::span<const sTunableTable> engine;
};
extern const TunableSet kTunableSets[2];
extern const sTunableTable kBorrelTunables;  // two entries for each 64-bit register: low half, high half
extern const sTunableTable kWrapperTunables;
constexpr u32 kNoTunables = ~0u;
u32 tunable_set_number(eQtxVersionID version);
