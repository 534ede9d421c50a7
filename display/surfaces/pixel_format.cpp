#include "display/surfaces/pixel_format.h"

#include <algorithm>
#include <iterator>
#include <string_view>

#include "display/library/log.h"

namespace GXV {
namespace {
constexpr PixelFormatDescriptor kPixelFormats[] = {
    {'BGRA', 3, 2, 0, 0, 4, 0},
    {'ARGB', 3, 2, 0, 0, 4, 0},
    {'RGBA', 3, 2, 0, 0, 4, 0, 0x0300'0102},
    {'L565', 3, 0, 0, 0, 2, 0},
    {'k62c', 3, 3, 0, 0, 8, 0},
    {'w10p', 3, 1, 0, 0, 4, 0},
    {'w30r', 3, 1, 0, 0, 4, 0},
    {'w18p', 3, 4, 1, 1, 5, 0},
    {'b3a8', 3, 4, 1, 1, 5, 0},
    {'RGhA', 3, 8, 0, 0, 8, 0, 0x0300'0102},
    {'yuvf', 0, 6, 2, 1, 8, 0},
    {'422f', 0, 6, 2, 1, 8, 0},
    {'yuvs', 1, 6, 2, 1, 8, 0},
    {'422v', 1, 6, 2, 1, 8, 0},
    {'xf4p', 0, 5, 1, 1, 10, 0},
    {'xf44', 0, 5, 1, 1, 10, 0},
    {'x44p', 1, 5, 1, 1, 10, 0},
    {'x444', 1, 5, 1, 1, 10, 0},
    {'420f', 0, 7, 2, 2, 8, 0},
    {'420v', 1, 7, 2, 2, 8, 0},
    {'v0a8', 5, 7, 2, 2, 8, 0},
    {'f0a8', 4, 7, 2, 2, 8, 0},
    {'l20v', 7, 7, 2, 2, 8, 0},
    {'pf20', 0, 7, 2, 2, 10, 1},
    {'p420', 1, 7, 2, 2, 10, 1},
    {'xf20', 0, 7, 2, 2, 10, 0},
    {'x420', 1, 7, 2, 2, 10, 0},
    {'ypf0', 0, 7, 2, 2, 12, 1},
    {'ypv0', 1, 7, 2, 2, 12, 1},
    {'v2a8', 5, 6, 2, 1, 8, 0},
    {'f2a8', 4, 6, 2, 1, 8, 0},
    {'l22v', 7, 6, 2, 1, 8, 0},
    {'pf22', 0, 6, 2, 1, 10, 1},
    {'p422', 1, 6, 2, 1, 10, 1},
    {'xf22', 0, 6, 2, 1, 10, 0},
    {'x422', 1, 6, 2, 1, 10, 0},
    {'ypf2', 0, 6, 2, 1, 12, 1},
    {'ypv2', 1, 6, 2, 1, 12, 1},
    {'t2as', 7, 6, 2, 1, 12, 0},
    {'x2as', 7, 6, 2, 1, 10, 0},
    {'px2s', 7, 6, 2, 1, 10, 1},
    {'pt2s', 7, 6, 2, 1, 12, 1},
    {'444f', 0, 5, 1, 1, 8, 0},
    {'444v', 1, 5, 1, 1, 8, 0},
    {'v4a8', 5, 5, 1, 1, 8, 0},
    {'f4a8', 4, 5, 1, 1, 8, 0},
    {'l44v', 7, 5, 1, 1, 8, 0},
    {'pf44', 0, 5, 1, 1, 10, 1},
    {'p444', 1, 5, 1, 1, 10, 1},
    {'tv20', 1, 7, 2, 2, 12, 0},
    {'tv22', 1, 6, 2, 1, 12, 0},
    {'tv44', 1, 5, 1, 1, 12, 0},
    {'tf20', 0, 7, 2, 2, 12, 0},
    {'tf22', 0, 6, 2, 1, 12, 0},
    {'tf44', 0, 5, 1, 1, 12, 0},
    {'ypf4', 0, 5, 1, 1, 12, 1},
    {'ypv4', 1, 5, 1, 1, 12, 1},
    {'t4as', 7, 5, 1, 1, 12, 0},
    {'x4as', 7, 5, 1, 1, 10, 0},
    {'px4s', 7, 5, 1, 1, 10, 1},
    {'pt4s', 7, 5, 1, 1, 12, 1},
    {'xw20', 2, 7, 2, 2, 10, 0},
    {'xw22', 2, 6, 2, 1, 10, 0},
    {'xw44', 2, 5, 1, 1, 10, 0},
    {'xw4p', 2, 5, 1, 1, 10, 0},
    {'pw20', 2, 7, 2, 2, 10, 1},
    {'pw22', 2, 6, 2, 1, 10, 1},
    {'pw44', 2, 5, 1, 1, 10, 1},
    {'tw20', 2, 7, 2, 2, 12, 0},
    {'tw22', 2, 6, 2, 1, 12, 0},
    {'tw44', 2, 5, 1, 1, 12, 0},
    {'ptw0', 2, 7, 2, 2, 12, 1},
    {'ptw2', 2, 6, 2, 1, 12, 1},
    {'ptw4', 2, 5, 1, 1, 12, 1},
    {'===1', 3, 2, 0, 0, 4, 2},
    {'===2', 0, 5, 1, 1, 12, 2},
    {'===3', 0, 6, 2, 1, 12, 2},
};

// An alternative code for a format: a mark, followed by three characters. The mark stands for the memory layout, but
// the firmware takes the layout from the surface's description.
struct FormatAlias {
  u32 code, characters;
  std::string_view marks = "&-/|";
};
constexpr FormatAlias kAliases[] = {
    {'BGRA', 'BGA'},
    {'k62c', 'k6c'},
    {'w30r', 'w3r'},
    {'b3a8', 'b38'},
    {'RGhA', 'RhA'},
    {'yuvf', 'yuf'},
    {'yuvs', 'yus'},
    {'xf4p', 'f4p'},
    {'x44p', '44p'},
    {'420f', '8f0', "#&-/[]|"},
    {'420v', '8v0', "#&-/[]|"},
    {'422f', '8f2', "#&-/[]|"},
    {'422v', '8v2', "#&-/[]|"},
    {'444f', '8f4', "#&-/[]|"},
    {'444v', '8v4', "#&-/[]|"},
    {'v0a8', 'v08'},
    {'v2a8', 'v28'},
    {'v4a8', 'v48'},
    {'pf20', 'xf0'},
    {'p420', 'xv0'},
    {'pf22', 'xf2'},
    {'p422', 'xv2'},
    {'pf44', 'xf4'},
    {'p444', 'xv4'},
    {'xf20', 'xf0', "[]"},
    {'x420', 'xv0', "[]"},
    {'xf22', 'xf2', "[]"},
    {'x422', 'xv2', "[]"},
    {'xf44', 'xf4', "[]"},
    {'x444', 'xv4', "[]"},
    {'ypf0', 'tf0'},
    {'ypv0', 'tv0'},
    {'ypf2', 'tf2'},
    {'ypv2', 'tv2'},
    {'ypf4', 'tf4'},
    {'ypv4', 'tv4'},
    {'tf20', 'tf0', "["},
    {'tv20', 'tv0', "["},
    {'tf22', 'tf2', "["},
    {'tv22', 'tv2', "["},
    {'tf44', 'tf4', "["},
    {'tv44', 'tv4', "["},
    {'px2s', 'x2s'},
    {'pt2s', 't2s'},
    {'px4s', 'x4s'},
    {'pt4s', 't4s'},
};

u32 resolve_format_alias(u32 code) {
  constexpr std::string_view kMarks = "#&-/[]|";
  const char mark = static_cast<char>(code >> 24);
  if (kMarks.find(mark) == std::string_view::npos) return code;
  for (const FormatAlias& alias : kAliases)
    if (alias.characters == (code & 0xFF'FFFF) && alias.marks.find(mark) != std::string_view::npos)
      return alias.code;
  return code;
}
}  // namespace

// This function is called several times in each frame, so the usual formats are at the beginning of the table.
const PixelFormatDescriptor* getPixelFormatDescriptor(u32 code) {
  const auto find = [](u32 code) {
    return std::ranges::find(kPixelFormats, code, &PixelFormatDescriptor::code);
  };
  const auto* found = find(code);
  if (found == std::end(kPixelFormats)) found = find(resolve_format_alias(code));
  return found != std::end(kPixelFormats) ? found : nullptr;
}

bool supports_extended_range(const PixelFormatDescriptor& format) {
  return format.layout == PixelFormatDescriptor::rgb10 || format.layout == PixelFormatDescriptor::rgba16 ||
         format.layout == PixelFormatDescriptor::rgb_and_alpha;
}

u32 bits_per_pixel(const PixelFormatDescriptor& format, u32 plane, u32 planes) {
  constexpr u32 kAlpha = 8;
  if (format.is_rgb() && plane) return kAlpha;
  if (format.is_rgb())
    return 8 * format.size - (format.layout == PixelFormatDescriptor::rgb_and_alpha ? kAlpha : 0);
  const u32 component = format.size == 8 || format.packing == PixelFormatDescriptor::tight ? format.size : 16;
  return plane || planes == 1 ? 2 * component : component;
}

bool hasAlpha(const PixelFormatDescriptor* format) {
  if (!format) return false;
  switch (format->layout) {
    case PixelFormatDescriptor::rgba8:
    case PixelFormatDescriptor::rgba16:
    case PixelFormatDescriptor::rgb_and_alpha:
    case PixelFormatDescriptor::half_float: return true;
    case PixelFormatDescriptor::ycc444:
    case PixelFormatDescriptor::ycc422:
    case PixelFormatDescriptor::ycc420: return (format->colour_class & ~3u) == 4;
    default: return false;
  }
}

bool isSurfaceFormatSupported(const HostSurface* surface) {
  const PixelFormatDescriptor* const format = surface ? getPixelFormatDescriptor(surface->format) : nullptr;
  return format && (format->layout != PixelFormatDescriptor::half_float ||
                    surface->transfer_function == HostSurface::kSrgb);
}

bool is_perceptually_quantized(const HostSurface& surface) {
  return surface.transfer_function == HostSurface::kPerceptualQuantizer && surface.has_panel_gamut() &&
         !is_passthrough(surface.format) && isSurfaceFormatSupported(&surface);
}

}  // namespace GXV
