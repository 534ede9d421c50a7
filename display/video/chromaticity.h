// Reads the primary colours and the white point of a display, if the display reports them.
#pragma once
#include <array>
#include <optional>

#include "kit/objects/collections.h"

struct DisplayPrimaries {
  std::array<float, 6> colours;  // x and y of red, green and blue
  std::array<float, 2> white;
};
std::optional<DisplayPrimaries> read_primaries(const ZLKDictionary& attributes, bool for_dolby_vision);
