#include "display/video/chromaticity.h"

namespace {
bool read_chromaticity(const ZLKDictionary& from, const char* name, float* x, float* y) {
  const auto* const place = _ZLKDynamicCast<ZLKDictionary>(from.getObject(name));
  const auto* const across = place ? _ZLKDynamicCast<ZLKNumber>(place->getObject("X")) : nullptr;
  const auto* const up = place ? _ZLKDynamicCast<ZLKNumber>(place->getObject("Y")) : nullptr;
  if (!across || !up) return false;
  constexpr float kOne = 0x1p16f;
  *x = static_cast<float>(across->getValue()) / kOne;
  *y = static_cast<float>(up->getValue()) / kOne;
  return true;
}
}  // namespace

std::optional<DisplayPrimaries> read_primaries(const ZLKDictionary& attributes, bool for_dolby_vision) {
  const auto* const colours = _ZLKDynamicCast<ZLKDictionary>(
      attributes.getObject(for_dolby_vision ? "DolbyVisionChromaticity" : "Chromaticity"));
  const char* const white = for_dolby_vision ? "DolbyVisionWhitePoint" : "DefaultWhitePoint";
  DisplayPrimaries found;
  if (!colours || !read_chromaticity(attributes, white, &found.white[0], &found.white[1]))
    return std::nullopt;
  constexpr const char* kNames[] = {"Red", "Green", "Blue"};
  for (u32 i = 0; i < std::size(kNames); ++i)
    if (!read_chromaticity(*colours, kNames[i], &found.colours[2 * i], &found.colours[2 * i + 1]))
      return std::nullopt;
  return found;
}
