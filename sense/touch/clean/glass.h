// The controller's description of the clean glass, which has 7 rows of 6 nodes.
#pragma once
#include "sense/touch/contacts/grid.h"

constexpr s32 kCleanGlassRowCount = 7, kCleanGlassColumnCount = 6;
constexpr u32 kCleanGlassNodeCount = kCleanGlassRowCount * kCleanGlassColumnCount;

#pragma pack(push, 1)
struct DistanceOnGlass {
  s32 value;
  s16 divisor;

  s32 scaled(s32 factor = 1) const { return divisor ? factor * value * 100 / divisor : 0; }
  s32 half() const { return divisor ? value * 100 / (2 * divisor) : 0; }
};
struct CleanGlassGeometry {
  u8 head[4] = {1};
  DistanceOnGlass row{452, 100}, column{451, 100};  // distance between two nodes
  DistanceOnGlass bottom{452, 100}, top{452, 100}, side{453, 100};
};
#pragma pack(pop)
static_assert(sizeof(CleanGlassGeometry) == 34);

TouchGrid grid_from_geometry(const CleanGlassGeometry& geometry);
