// The types of panels that the pipe supports. Several blocks depend on the type.
#pragma once
#include <string_view>

#include "common/types.h"

namespace GXV {

struct PanelType {
  std::string_view name;  // the loader selects the panel by this name
  u32 generation;         // panels of the same generation differ only in the values below
  u32 width, height;
  // Blanking after the visible part: of each line in pixels, and of the frame in lines.
  u32 blank_width, blank_height;
  u32 priorities;  // value of register 0x46090
};

inline constexpr PanelType kPanelTypes[] = {
    {"DisplayLarge", 1, 368, 448, 112, 53, 0x2210'0031},
    {"DisplaySmall", 1, 324, 394, 112, 59, 0x22A2'0031},
    {"DispTargetWx71", 2, 352, 430, 112, 55, 0x2238'0031},
    {"DispTargetWx72", 2, 396, 484, 128, 49, 0x2292'0031},
    {"DispTargetWx77", 3, 352, 430, 112, 55, 0x2238'0031},
    {"DispTargetWx78", 3, 396, 484, 128, 49, 0x2292'0031},
    {"DispTargetWx79", 4, 502, 410, 160, 39, 0x2313'0031},
};

}  // namespace GXV
