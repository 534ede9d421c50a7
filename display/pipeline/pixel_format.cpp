#include "display/pipeline/pixel_format.h"

#include <algorithm>
#include <iterator>

namespace GXV {
namespace {
constexpr PixelFormatDescriptor kFormats[] = {
    {'BGRA', 3, 2, 0, 0, 4, 0}, {'ARGB', 3, 2, 0, 0, 4, 0}, {'RGBA', 3, 2, 0, 0, 4, 0, 0x0300'0102},
    {'L565', 3, 0, 0, 0, 2, 0}, {'w30r', 3, 1, 0, 0, 4, 0},
};
}

const PixelFormatDescriptor* getPixelFormatDescriptor(u32 code) {
  const auto* const found = std::ranges::find(kFormats, code, &PixelFormatDescriptor::code);
  return found != std::end(kFormats) ? found : nullptr;
}

bool hasAlpha(const PixelFormatDescriptor* format) {
  if (!format) return false;
  switch (format->layout) {
    case 2:
    case 3:
    case 4:
    case 8: return true;
    case 5:
    case 6:
    case 7: return (format->colour_class & ~3u) == 4;
    default: return false;
  }
}

}  // namespace GXV
