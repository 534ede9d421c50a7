#include "display/blocks/blend.h"

#include "display/blocks/block_trace.h"
#include "display/colour/transfer_functions.h"
#include "display/library/log.h"
#include "display/surfaces/pixel_format.h"

namespace GXV {
namespace {
using BlendControl = WordRegister<0x60004>;
using BackgroundColour = WordRegister<0x60008>;  // blue; the registers for green and red follow
using BlendInput = WordRegister<0x60014>;        // the registers of the other inputs follow
using BlendCounterHoldControl = WordRegister<0x63034>;
using FrameCounter = WordRegister<0x63038>;

constexpr u32 kBypassBit = 1, kDegammaBit = 16;
constexpr u32 kDefaultInputBits = 0x3FFF'FC00;
enum InputMode : u32 {
  kOff = 0,
  kPremultipliedAlpha = 0x10,  // the colours are already multiplied by alpha
  kStraightAlpha = 0x20,
  kOpaque = 0x30
};

constexpr LutKnot kDegammaKnots[] = {{0, 0}, {0x400, 0x10'0000}, {0x401, 0x12'0000}};
constexpr LutLayout degamma_layout(u32 output_bits) {
  return {.samples = 1026,
          .knots = kDegammaKnots,
          .full_scale = 0x100'0000,
          .output_bits = output_bits,
          .table_register = 0x6001C};
}
constexpr LutLayout kSrgbLayout = degamma_layout(24);
// The light of an HDR picture can be up to 128 times as bright as white.
constexpr LutLayout kCurveLayout = degamma_layout(31);

InputMode input_mode(const PlaneInput& input, bool is_bypassed) {
  if (!input.layer) return kOff;
  if (is_bypassed || !input.is_rgb) return kPremultipliedAlpha;
  const HostSurface& surface = *input.layer->surface;
  if (!hasAlpha(getPixelFormatDescriptor(surface.format))) return kOpaque;
  return surface.alpha_mode ? kStraightAlpha : kPremultipliedAlpha;
}
}  // namespace

bool UPBlock_Blend_v1::did_boot() {
  keep_blending = false;
  set_default_colour(pipe.read_node_u32("display-default-color", 0));
  return true;
}

void UPBlock_Blend_v1::mark_all_registers_dirty() {
  colour_changed_ = needs_curve_ = true;
  UPBlock::mark_all_registers_dirty();
}

void UPBlock_Blend_v1::did_stop() {
  for (u32 i = 0; i < 3; ++i) stream.write(BackgroundColour{0}, 4 * i);
  stream.write(BlendControl{0});
  for (u32 i = 0; i < LayerCrossbar::kPlaneCount; ++i) stream.write(BlendInput{kDefaultInputBits | i}, 4 * i);
  colour_changed_ = needs_full_program = true;
}

bool UPBlock_Blend_v1::is_ready(ActiveRegion& region) {
  if (needs_curve_) return false;
  u32 active = 0;
  for (u32 i = 0; i < kSwapLayerCount; ++i) {
    if (!layer_is_shown(region.request, i)) continue;
    ++active;
    const PixelFormatDescriptor* const format =
        getPixelFormatDescriptor(region.request.layers[i].surface->format);
    if (!format || !format->is_rgb() || !hasAlpha(format)) return false;
  }
  return active == 1;
}

u32 UPBlock_Blend_v1::read_status() { return stream.read<FrameCounter>().word; }

void UPBlock_Blend_v1::set_default_colour(u32 colour) {
  if (colour == colour_) return;
  colour_ = colour;
  colour_changed_ = true;
}

void UPBlock_Blend_v1::set_curve_scale(float scale) {
  curve_scale_ = scale;
  mark_curve_changed();
}

void UPBlock_Blend_v1::program_curve() {
  colour_changed_ = true;
  if (has_transfer_curve()) {
    if (program_curve_lut(*curve_, stream, CurveStage::blender, kCurveLayout, curve_scale_)) return;
    log_error("%s: failed to set dst curve\n", "program_degamma");
  }
  program_lut(stream, srgb_decode, kSrgbLayout);
}

u32 UPBlock_Blend_v1::encode_background_component(u32 component) const {
  if (!has_transfer_curve()) return component * 0x1'0101;
  const double signal = signal_for_light(*curve_, srgb_decode(component / 255.0), curve_scale_);
  return static_cast<u32>(std::clamp(signal, 0.0, 1.0) * 0xFF'FFFF + 0.5);
}

void UPBlock_Blend_v1::program_degamma(const SwapRequest& request, const LayerCrossbar& crossbar) {
  const BlockTrace traced(TracedBlock::blender, request);
  if (std::exchange(needs_curve_, false)) program_curve();
  if (crossbar.colour) set_default_colour(*crossbar.colour);
  if (std::exchange(colour_changed_, false))
    for (u32 i = 0; i < 3; ++i)
      stream.write(BackgroundColour{encode_background_component(colour_ >> 8 * i & 0xFF)}, 4 * i);

  const bool is_passthrough = crossbar.is_passthrough();
  const bool is_alone = crossbar.count() == 1 && std::ranges::any_of(crossbar.planes, [](const auto& plane) {
                          return plane.covers_panel;
                        });
  const bool is_bypassed = is_passthrough || (is_alone && !keep_blending);
  BlendSettings mixture{.control = (is_bypassed ? kBypassBit : 0) | (is_passthrough ? 0 : kDegammaBit)};
  for (u32 i = 0; i < LayerCrossbar::kPlaneCount; ++i)
    mixture.inputs[i] = kDefaultInputBits | i | input_mode(crossbar.planes[i], is_bypassed);
  const bool is_new = std::exchange(mixture_, mixture) != mixture;
  if (!is_new && !needs_full_program) return;
  if (std::exchange(needs_full_program, false)) stream.write(BlendCounterHoldControl{held});
  stream.write(BlendInput::offset, mixture.inputs);
  stream.write(BlendControl{mixture.control});
}

}  // namespace GXV
