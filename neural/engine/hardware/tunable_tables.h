// The values of the tunables, by the set that an engine's version uses.
#pragma once
#include "neural/engine/hardware/tunables.h"

struct TunableSet {
  u32 number;
  std::span<const sTunableTable> engine;  // its own: they come back after a reset of its core
};
extern const TunableSet kTunableSets[2];
extern const sTunableTable kBorrelTunables;  // registers of 64 bits: two entries each, the low half first
extern const sTunableTable kWrapperTunables;
constexpr u32 kNoTunables = ~0u;
u32 tunable_set(eQtxVersionID version);
