#include "display/service/boot_loader/layer.h"

#include <algorithm>
#include <iterator>

#include "display/library/log.h"
#include "kernel/time/timer.h"

namespace {
// Tables that convert the boot loader's codes, which start at 0, to those of the host's display driver.
constexpr u8 kUnsupportedCode = 0xFF;
constexpr u32 kPixelFormats[] = {0,      'BGRA', 'BGRA', 'RGBA', 'w18p',     0,
                                 '444v', '422v', '420v', 'w30r', 0x7734'3061};
constexpr u8 kColourSpaces[] = {kUnsupportedCode, 0x00, 0x0C, 0x09};
constexpr u8 kSurfaceTransferFunctions[] = {kUnsupportedCode, 13, 16};
constexpr u8 kTilings[] = {kUnsupportedCode, SurfacePlane::kLinear, SurfacePlane::kTiled,
                           SurfacePlane::kTwiddled};
constexpr u8 kRotations[] = {0, 5, 4, 3, 2, 1};

template <std::size_t size>
bool map_code(const u8 (&table)[size], u32 code, u8& to, const char* what) {
  if (code < size && table[code] != kUnsupportedCode) {
    to = table[code];
    return true;
  }
  log_error("Bad mapping %s %d\n", what, code);
  return false;
}

bool map_format(u32 code, u32& to) {
  const bool is_known = code < std::size(kPixelFormats) && kPixelFormats[code];
  to = is_known ? kPixelFormats[code] : 'BGRA';
  if (!is_known) log_error("Bad mapping pixel encode %d\n", code);
  return is_known;
}

Rectangle to_rectangle(const BootRectangle& from) { return {from.x, from.y, from.width, from.height}; }

bool convert_surface(const BootSurface& from, HostSurface& to) {
  constexpr u32 kTiledAddresses = 2, kBitsPerByte = 8;
  const auto& first = from.planes[0];
  u32 format;
  u8 transfer_function, colour_space;
  if (!map_format(from.encoding, format) ||
      !map_code(kSurfaceTransferFunctions, from.transfer_function, transfer_function, "transfer function") ||
      !map_code(kColourSpaces, from.colour_space, colour_space, "color space"))
    return false;
  to = {.is_tiled = first.address_format == kTiledAddresses,
        .plane_count = from.plane_count,
        .format = format,
        .transfer_function = transfer_function,
        .colour_space = colour_space,
        .bytes_per_row = first.bytes_per_row,
        .bytes_per_element = static_cast<u16>(first.bits_per_pixel / kBitsPerByte),
        .width = from.width,
        .height = from.height,
        .id = to.id,
        .has_planes = true,
        .brightest = 1,
        .reference = 1};
  for (u32 i = 0; i < from.plane_count; ++i) {
    const auto& plane = from.planes[i];
    SurfacePlane& described = to.planes[i];
    described = {.width = from.width,
                 .height = from.height,
                 .bytes_per_row = plane.bytes_per_row,
                 .size = from.height * plane.bytes_per_row,
                 .bytes_per_element = static_cast<u16>(plane.bits_per_pixel / kBitsPerByte)};
    if (!map_code(kTilings, plane.address_format, described.tiling, "address format")) return false;
  }
  return true;
}

u64 lowest_address(const BootSurface& surface) {
  u64 lowest = surface.planes[0].address;
  for (u32 i = 1; i < surface.plane_count; ++i) lowest = std::min<u64>(lowest, surface.planes[i].address);
  return lowest;
}
}  // namespace

u32 boot_layer_slot(u32 layer) {
  constexpr u32 kSlots[kBootLayerCount] = {0, 2, 1};
  return kSlots[layer];
}

GXVStatus fill_swap_layer(CommandRecordQueue& queue, const BootLayer& layer, GXVSwap& swap,
                          GXV::Surface& surface) {
  const BootSurface& described = layer.surface;
  if (layer.index >= kBootLayerCount || described.plane_count > std::size(described.planes))
    return GXV_INVALID;
  u8 rotation;
  if (!map_code(kRotations, described.transform & 0xFF, rotation, "xform") ||
      !convert_surface(described, surface))
    return GXV_ERROR;

  const u32 slot = boot_layer_slot(layer.index);
  swap.enabled |= 1 << slot;
  swap.completed |= 1 << slot;
  swap.surface_ids[slot] = surface.id;
  swap.source[slot] = to_rectangle(layer.source);
  swap.destination[slot] = to_rectangle(layer.destination);
  swap.rotation[slot] = rotation;
  swap.presentation_time = _ksq_timebase_now();
  swap.intent = kHostFrame;
  swap.wants_no_report = true;

  if (described.plane_count == 0) return GXV_OK;
  const u64 base = lowest_address(described);
  for (u32 i = 0; i < described.plane_count; ++i)
    surface.planes[i].offset = static_cast<u32>(described.planes[i].address - base);
  if (base) queue.set_value(surface.id, base);
  return GXV_OK;
}
