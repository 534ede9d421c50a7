// What the touch controller tells about its glass when it announces itself.
#pragma once
#include <span>

#include "sense/touch/contacts/grid.h"

struct GlassGeometry {
  s32 width, height;
  TouchPosition least, most;
};
static_assert(sizeof(GlassGeometry) == 16);
GlassGeometry glass_geometry();
std::span<const u8> glass_description();  // as the controller gives it
