// The controller's description of the glass, which is read when the controller announces itself.
#pragma once
#include <span>

#include "sense/touch/contacts/grid.h"

struct GlassGeometry {
  s32 width, height;
  TouchPosition least, most;
};
static_assert(sizeof(GlassGeometry) == 16);
GlassGeometry glass_geometry();
std::span<const u8> glass_description();  // the description as received from the controller
