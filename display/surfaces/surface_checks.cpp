#include "display/surfaces/surface_checks.h"

#include "display/library/four_cc_text.h"
#include "display/library/log.h"
#include "display/surfaces/pixel_format.h"
#include "display/surfaces/planes.h"
#include "display/surfaces/surface_layout.h"

namespace GXV {
namespace {
// Limits of width and height, and of the length of a line in memory, in pixels.
constexpr u32 kMinSurfaceSize = 32, kMaxSurfaceSize = 65535, kMaxLineSize = 4096;
constexpr u32 kPackedRowAlignment = 128;
constexpr u32 kUsedPlaneCount = 2;  // the hardware ignores a third plane
constexpr char kLogName[] = "verify_surfaces";

struct CheckedPlane : SurfacePlane {
  CheckedPlane(const Layer& layer, u32 index, u32 layer_index)
      : SurfacePlane(layer.surface->plane(index)),
        layer(layer),
        format(*getPixelFormatDescriptor(layer.surface->format)),
        index(index),
        layer_index(layer_index) {}

  bool is_twiddled() const { return tiling == kTwiddled || tiling == kTiled; }

  const Layer& layer;
  const PixelFormatDescriptor& format;
  const u32 index, layer_index;
};

// Checks the length of a line in memory, which is the height of a turned source.
bool verify_line_length(const Layer& layer) {
  if ((has_swapped_axes(layer) ? layer.source.height : layer.source.width) <= kMaxLineSize) return true;
  log_error("%s: Non-linear format width limited to 4096 pixels \n", kSurfaceLogPrefix);
  return false;
}

bool verify_twiddled_plane(const CheckedPlane& plane) {
  const Surface& surface = *plane.layer.surface;
  if (surface.used_plane_count() > 1 || !plane.format.is_rgb())
    log_error("%s: No Twiddled/Tiled support for format %s\n", kSurfaceLogPrefix,
              FourCcText(surface.format).text);
  else if (plane.bytes_per_element != plane.format.size || !verify_kpw_surface(surface, plane.index))
    log_error("%s: Error with the graphics surface \n", kSurfaceLogPrefix);
  else
    return verify_line_length(plane.layer);
  return false;
}

bool verify_alignment(const CheckedPlane& plane) {
  const bool is_packed = plane.format.packing == PixelFormatDescriptor::tight && plane.format.size == 12;
  const u32 alignment = is_packed ? kPackedRowAlignment : kRowAlignment;
  if (plane.bytes_per_row % alignment)
    log_error("GXV %s, bytesPerRow for layer %d plane %d: %d is not aligned to %d bytes \n", kLogName,
              plane.layer_index, plane.index, +plane.bytes_per_row, alignment);
  else if (plane.offset % kRowAlignment)
    log_error("GXV %s, base address for layer %d plane %d is not aligned to %d bytes \n", kLogName,
              plane.layer_index, plane.index, kRowAlignment);
  else if (plane.size < u64{plane.bytes_per_row} * plane.height)
    log_error(
        "GXV %s, Plane size (%d) allocated for layer %d plane %d does not cover "
        "bytesPerRow(%d)*planeHeight(%d) \n",
        kLogName, +plane.size, plane.layer_index, plane.index, +plane.bytes_per_row, +plane.height);
  else if (plane.offset % alignment)
    log_error("GXV %s, packed base alignmnet (%d) or stride( %d) is not aligned to: %d\n", kLogName,
              +plane.offset, +plane.bytes_per_row, alignment);
  else
    return true;
  return false;
}

// Checks the headers of a compressed plane, because the hardware can only read headers of 4 or 8 bytes for each tile.
bool verify_headers(const CheckedPlane& plane) {
  if (plane.tiling != SurfacePlane::kCompressed) return true;
  const SurfaceCompression* const record = plane.layer.surface->plane_compression(plane.index);
  return record && (record->header_bytes == 4 || record->header_bytes == 8) && record->shift < 32;
}

bool verify_rows(const CheckedPlane& plane) {
  const Surface& surface = *plane.layer.surface;
  const u8 compression = surface.compression_kind(plane.index);
  if (compression == SurfaceCompression::kGpu) {
    log_error("%s: Cant have kpw compression without                       tiled/twiddled format %s\n",
              kSurfaceLogPrefix, FourCcText(surface.format).text);
    return false;
  }
  if (compression == SurfaceCompression::kLinear) {
    if (!verify_line_length(plane.layer)) return false;
  } else if (has_swapped_axes(plane.layer)) {
    log_error("%s: Rotation not supported for linear mode \n", kSurfaceLogPrefix);
    return false;
  }
  if (plane.tiling == SurfacePlane::kCompressedTiles) return verify_uc_surface(surface, plane.index);
  return plane.tiling == SurfacePlane::kLinear ? verify_alignment(plane) : verify_headers(plane);
}

// Checks that the plane contains the whole picture, in rows that are long enough. The hardware relies on the
// description of the surface and does not check this itself.
bool verify_picture_fits(const CheckedPlane& plane) {
  const Surface& surface = *plane.layer.surface;
  const SurfacePlane picture = surface.plane(0);
  const auto part = [&](u32 size, u32 subsampling) {
    return plane.index ? size / std::max(subsampling, 1u) : size;
  };
  const u32 width = part(picture.width, plane.format.horizontal_subsampling),
            height = part(picture.height, plane.format.vertical_subsampling);
  const u32 bits = bits_per_pixel(plane.format, plane.index, surface.used_plane_count());
  const bool has_rows =
      plane.tiling != SurfacePlane::kCompressed && plane.tiling != SurfacePlane::kCompressedTiles;
  if (plane.width < width || plane.height < height)
    log_error("GXV %s: layer %d plane %d (%dx%d) is smaller than its picture\n", kLogName, plane.layer_index,
              plane.index, +plane.width, +plane.height);
  else if (has_rows && u64{plane.bytes_per_row} * 8 < u64{width} * bits)
    log_error("GXV %s: rows of layer %d plane %d (%d bytes) are too short for %d pixels\n", kLogName,
              plane.layer_index, plane.index, +plane.bytes_per_row, width);
  else
    return true;
  return false;
}

// Checks that the plane is located inside its surface. If the planes have no descriptions, only the total size of the
// surface is known.
bool verify_plane_location(const CheckedPlane& plane) {
  constexpr u64 kAddresses = u64{1} << 32;
  const Surface& surface = *plane.layer.surface;
  PlanePosition place;
  if (compute_plane_position(surface, plane.index, place) && place.end >= place.start) {
    const u64 end = surface.has_planes ? std::max(place.end, place.header_end)
                                       : place.start + u64{plane.bytes_per_row} * plane.height;
    if (end <= (surface.size ? surface.size : kAddresses) &&
        static_cast<u32>(plane.layer.address) + std::max(end, place.end) <= kAddresses)
      return true;
  }
  log_error("GXV %s: layer %d plane %d does not lie in its surface\n", kLogName, plane.layer_index,
            plane.index);
  return false;
}

bool verify_size(const CheckedPlane& plane) {
  const Rectangle& source = plane.layer.source;
  if (plane.width > kMaxSurfaceSize || plane.height > kMaxSurfaceSize)
    log_error("GXV Vx10 %s: buffer w(%d) or h(%d) cannot exceed %d\n", kLogName, +plane.width, +plane.height,
              kMaxSurfaceSize);
  else if (plane.width < kMinSurfaceSize || plane.height < kMinSurfaceSize)
    log_error("GXV %s: plane requires a minimum of %dx%d for the source buffer\n", kLogName, kMinSurfaceSize,
              kMinSurfaceSize);
  else if (plane.width < u64{source.width} + source.x)
    log_error("GXV %s: plane width (%d) is smaller than source rect width + x offset\n", kLogName,
              +plane.width);
  else if (plane.height < u64{source.height} + source.y)
    log_error("GXV %s: plane height (%d) is smaller than source rect height + y offset\n", kLogName,
              +plane.height);
  else
    return true;
  return false;
}
}  // namespace

bool has_pixels_over_32_bits(const HostSurface& surface) {
  u64 bits = 0;
  for (u32 i = 0; i < std::min<u32>(surface.used_plane_count(), std::size(surface.planes)); ++i) {
    const SurfacePlane plane = surface.plane(i);
    bits += 8 * u64{plane.bytes_per_element} * plane.width * plane.height;
  }
  return bits > 32 * u64{surface.width} * surface.height;
}

bool verify_surface(const Layer& layer, u32 layer_index) {
  const Surface& surface = *layer.surface;
  if (surface.is_tiled) {
    log_error("GXV %s: No tiled surface support.\n", kLogName);
    return false;
  }
  if (!getPixelFormatDescriptor(surface.format)) {
    log_error("GXV %s: No support for format %s\n", kLogName, FourCcText(surface.format).text);
    return false;
  }
  if (surface.compression_kind(0) && surface.plane(0).size > kMaxCompressedSize) return false;
  for (u32 i = 0; i < std::min<u32>(surface.used_plane_count(), std::size(surface.planes)); ++i) {
    const CheckedPlane plane(layer, i, layer_index);
    if (!(plane.is_twiddled() ? verify_twiddled_plane(plane) : verify_rows(plane))) return false;
    if (i == 0 && !verify_size(plane)) return false;
    if (i < kUsedPlaneCount && !(verify_picture_fits(plane) && verify_plane_location(plane))) return false;
  }
  return true;
}

}  // namespace GXV
