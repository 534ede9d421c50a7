#include "display/blocks/layer/layer_pipe.h"

#include "display/blocks/block_trace.h"
#include "display/blocks/layer/register_map.h"
#include "display/surfaces/planes.h"
#include "display/surfaces/scaling.h"

namespace GXV {
using namespace layer_pipe;
namespace {
using PixelFormat = PixelFormatDescriptor;

constexpr u32 kCapturedRegisterOffsets[] = {0x50018, 0x50014, 0x50188, 0x5018C, 0x50008};

// Returns the source rectangle of a plane. Colours may have a lower resolution than luma.
Rectangle plane_source(const Layer& layer, const PixelFormat& format, u32 plane) {
  const Rectangle& source = layer.source;
  const bool has_colours =
      plane && (layer.surface->used_plane_count() == 2 || format.layout == PixelFormat::ycc422);
  const u32 across = has_colours ? std::max(format.horizontal_subsampling, 1u) : 1;
  const u32 down = has_colours ? std::max(format.vertical_subsampling, 1u) : 1;
  return {source.x / static_cast<s32>(across), source.y / static_cast<s32>(down), source.width / across,
          source.height / down};
}

Rectangle rotated_source(const Layer& layer) {
  const auto& [x, y, width, height] = layer.source;
  return is_quarter_turn(layer.rotation) ? Rectangle{y, x, height, width} : layer.source;
}

// Returns whether the surface has an extended range, in which colours can be brighter than white. The scaler must then
// convert alpha (see `LayerScaler::Settings`).
bool expands_alpha(const HostSurface& surface, const PixelFormat& format) {
  return format.layout == PixelFormat::rgba16 && !surface.has_panel_gamut();
}
}  // namespace

bool UPBlock_GenPipe_v2::did_boot() {
  for (u32 i = 0; i < kCapturedRegisterCount; ++i)
    stream.read(kCapturedRegisterOffsets[i] + registers_.base, {&captured_[i], 1});
  return true;
}

void UPBlock_GenPipe_v2::mark_all_registers_dirty() {
  scaler_.invalidate_register_cache();
  colours_.invalidate_register_cache();
  needs_captured_ = true;
  UPBlock::mark_all_registers_dirty();
}

void UPBlock_GenPipe_v2::did_stop() {
  registers_.write_register_and_copy<LayerControlCopy>(LayerControl{});
  layer_ = kLayerOff;
}

GXVStatus UPBlock_GenPipe_v2::program_layer(const SwapRequest& request, PlaneInput& input) {
  const BlockTrace traced(registers_.base ? TracedBlock::second_layer : TracedBlock::first_layer, request);
  if (std::exchange(needs_full_program, false)) {
    registers_.write(CounterHoldControl{held});
    layer_ = kUnknownLayer;
  }
  if (!input.layer) {
    input.has_new_layout = layer_ != kLayerOff;
    if (input.has_new_layout) did_stop();
    return GXV_OK;
  }
  const Layer& layer = *input.layer;
  const PixelFormat& format = *getPixelFormatDescriptor(layer.surface->format);
  input.covers_panel = layer.destination == Rectangle{0, 0, pipe.width, pipe.height};
  input.is_passthrough = format.packing == PixelFormat::passthrough;
  input.is_rgb = format.is_rgb();

  const bool has_new_appearance = layer_ >= kLayerOff || !layer.has_same_layout(programmed_);
  const bool has_new_dimming = colours_.has_new_dimming();
  input.has_new_layout = has_new_appearance || has_new_dimming || layer_ != input.index;
  if (has_new_appearance) {
    layer_ = kUnknownLayer;
    if (const GXVStatus status = program_format_and_colours(layer, format); status != GXV_OK) return status;
  } else if (has_new_dimming) {
    colours_.program(registers_, *layer.surface, format);
  }
  if (input.is_new || layer_ != input.index) program_plane_addresses(layer.address);
  layer_ = input.index;
  input.is_unscaled = is_unscaled_;
  return GXV_OK;
}

GXVStatus UPBlock_GenPipe_v2::program_format_and_colours(const Layer& layer, const PixelFormat& format) {
  if (const GXVStatus status = program_surface(layer, format); status != GXV_OK) return status;
  program_position(layer, format);
  colours_.program(registers_, *layer.surface, format);
  if (std::exchange(needs_captured_, false))
    for (u32 i = 0; i < kCapturedRegisterCount; ++i)
      registers_.write(kCapturedRegisterOffsets[i], {&captured_[i], 1});
  program_layer_edges(layer);
  const LayerControl control{layer_control(layer, format)};
  is_unscaled_ = control.is_unscaled;
  registers_.write_register_and_copy<LayerControlCopy>(control);
  programmed_ = layer;
  return GXV_OK;
}

u32 UPBlock_GenPipe_v2::layer_control(const Layer& layer, const PixelFormat& format) const {
  const HostSurface& surface = *layer.surface;
  const bool has_light = expands_alpha(surface, format);
  const ScaleOptimizer scaling = can_optimize_scaling(
      surface, rotated_source(layer), layer.destination, std::span(layer.regions).first(layer.region_count),
      pipe.properties.get(RuntimeProperty::disableDisplayOptimize));
  const bool is_encoded = isSurfaceFormatSupported(&surface) &&
                          (format.is_rgb() || surface.transfer_function == HostSurface::kPerceptualQuantizer);
  LayerControl control;
  control.enabled = 1;
  control.is_encoded = is_encoded ? 3 : 0;
  control.is_unscaled = scaling.is_unscaled && !has_light;
  control.is_unscaled_2 = scaling.is_unscaled_2 && !has_light;
  control.are_planes_unscaled = scaling.are_planes_unscaled;
  control.is_height_unscaled = scaling.is_height_unscaled && format.layout == PixelFormat::ycc422 &&
                               surface.used_plane_count() == 2 && !is_quarter_turn(layer.rotation);
  control.is_expanded =
      format.colour_class == 2 || (supports_extended_range(format) && surface.has_panel_gamut());
  return control.word;
}

GXVStatus UPBlock_GenPipe_v2::program_surface(const Layer& layer, const PixelFormat& format) {
  const HostSurface& surface = *layer.surface;
  const u32 planes = std::min<u32>(surface.used_plane_count(), places_.size());
  const LayerFormat word = make_layer_format(layer, format);
  registers_.write(FetchMode{0});
  registers_.write(FetchMode{0}, 1);
  registers_.write_register_and_copy<LayerFormatCopy>(word);
  registers_.write(FetchOptions{0});
  places_ = {};
  for (plane_count_ = 0; plane_count_ < planes; ++plane_count_) {
    if (!compute_plane_position(surface, plane_count_, places_[plane_count_])) break;
    if (const GXVStatus status = program_plane(surface, plane_count_); status != GXV_OK) return status;
  }
  for (u32 i = 0; i < 2; ++i) {
    const Rectangle source = plane_source(layer, format, i);
    registers_.write(SourceOrigin(source.x, source.y), i);
    registers_.write(SourceSize(source.width, source.height), i);
  }
  registers_.write(SourceSpan(layer.source.width, layer.source.x));
  if (format.is_rgb()) program_regions(layer, word);
  return GXV_OK;
}

void UPBlock_GenPipe_v2::program_plane_addresses(u64 address) {
  const auto at = [=](u64 place) { return static_cast<u32>(address + place); };
  for (u32 i = 0; i < plane_count_; ++i) {
    const PlanePosition& place = places_[i];
    registers_.write_register_and_copy<PlaneStartAddressCopy>(PlaneStartAddress{at(place.start) & ~0x3Fu}, i);
    registers_.write_register_and_copy<PlaneEndAddressCopy>(PlaneEndAddress{at(place.end) & ~0x3Fu}, i);
    registers_.write_register_and_copy<CompressionHeaderStartCopy>(
        CompressionHeaderStart{at(place.header_start) & ~0x7Fu}, i);
    registers_.write_register_and_copy<CompressionHeaderEndCopy>(
        CompressionHeaderEnd{at(place.header_end) & ~0x7Fu}, i);
  }
}

GXVStatus UPBlock_GenPipe_v2::program_plane(const HostSurface& surface, u32 index) {
  const u8 tiling = surface.plane(index).tiling;
  registers_.write(BytesPerRow{places_[index].bytes_per_row}, index);
  if (surface.compression_kind(index) == SurfaceCompression::kLinear)
    registers_.write(
        CompressionHeaderControl{compression_header_control_word(*surface.plane_compression(index))}, index);
  if (tiling != SurfacePlane::kTwiddled && tiling != SurfacePlane::kTiled) return GXV_OK;
  if (index) return GXV_ERROR;
  registers_.write(TwiddledSizeExponents{twiddled_size_exponents(surface, index)});
  return GXV_OK;
}

// Programs the active regions of a layer. Outside these regions, the layer is transparent and is not read.
void UPBlock_GenPipe_v2::program_regions(const Layer& layer, LayerFormat word) {
  constexpr u32 kUsesRegions = 0x100;
  const Rectangle& source = layer.source;
  const std::span regions =
      layer.region_count ? std::span(layer.regions).first(layer.region_count) : std::span(&source, 1);
  u32 mask = 0;
  for (u32 i = 0; i < regions.size(); ++i) {
    Rectangle region = regions[i];
    if (region.is_empty()) continue;
    if (word.is_mirrored) region.x = static_cast<s32>(2 * source.x + source.width - region.x - region.width);
    if (word.is_upside_down)
      region.y = static_cast<s32>(2 * source.y + source.height - region.y - region.height);
    registers_.write(RegionOrigin(region.x, region.y), i);
    registers_.write(RegionSize(region.width, region.height), i);
    mask |= 1 << i;
  }
  registers_.write(RegionMask{mask | kUsesRegions});
}

void UPBlock_GenPipe_v2::program_position(const Layer& layer, const PixelFormat& format) {
  const Rectangle& destination = layer.destination;
  registers_.write(DestinationOrigin(destination.x, destination.y));
  registers_.write(DestinationSize(destination.width, destination.height));
  LayerScaler::Settings settings{
      .destination = {destination.width, destination.height},
      .is_compressed = layer.surface->compression_kind(0) != SurfaceCompression::kNone,
      .expands_alpha = expands_alpha(*layer.surface, format)};
  for (u32 i = 0; i < 2; ++i) {
    const auto& [x, y, width, height] = plane_source(layer, format, i);
    settings.planes[i] = {width, height};
    if (is_quarter_turn(layer.rotation)) std::swap(settings.planes[i].width, settings.planes[i].height);
  }
  scaler_.program(registers_, settings);
}

void UPBlock_GenPipe_v2::program_layer_edges(const Layer& layer) {
  constexpr u8 kOrder[] = {1, 0, 3, 2, 4, 5, 6, 7};
  for (u32 i = 0; i < 4; ++i)
    registers_.write(LayerEdges(layer.edges[kOrder[2 * i]] & 0x3FF, layer.edges[kOrder[2 * i + 1]] & 0x3FF),
                     i);
}

}  // namespace GXV
