// Reads the controller's description of the glass.
#pragma once
#include <optional>
#include <span>

#include "sense/touch/contacts/grid.h"

#pragma pack(push, 1)
struct GlassDescription {  // followed by a GlassNode for each node, row by row
  u32 reserved = 0;
  u8 rows, columns;
  s32 bottom, top, left, right;  // positions of the edges, in micrometres
};
struct GlassNode {
  s32 x, y;
};
#pragma pack(pop)
static_assert(sizeof(GlassDescription) == 22);

std::optional<TouchGrid> parse_glass_description(std::span<const u8> description);
