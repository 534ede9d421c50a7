#include "display/pipeline/panel/picture_curves.h"

#include "display/blocks/blend.h"
#include "display/blocks/colour/colour_manager.h"
#include "display/blocks/colour/prc.h"
#include "display/blocks/colour/white_point_matrix.h"
#include "display/colour/transfer_functions.h"
#include "display/surfaces/pixel_format.h"

namespace GXV {
namespace {
// Number of pixel values for which the light is calculated, as many as the blender's tables contain.
constexpr u32 kPixelValueCount = 1024;
constexpr CurveParams kPqLightCurve{.header = 1, .type = 8, .entries = kPixelValueCount};
constexpr float kSrgbSlope = 1.137119f;  // 1.055^2.4
constexpr CurveParams kSrgbEncoding{
    .header = 1, .type = 5, .g = 1 / 2.4f, .a = kSrgbSlope, .c = 12.92f, .d = 0.0031308f, .e = -0.055f};

bool shows_quantized_surface(const LayerCrossbar& picture) {
  u32 quantized = 0;
  for (const PlaneInput& plane : picture.planes)
    if (plane.layer) {
      if (!is_perceptually_quantized(*plane.layer->surface)) return false;
      ++quantized;
    }
  return quantized != 0;
}
}  // namespace

void PictureCurves::did_boot() {
  state_.curves_without_toe = pipe_.is_external_link;
  state_.output = {.params = &kSrgbEncoding};
  blocks_.blender.set_curve_object(&state_);
  blocks_.colour_manager.set_reference(&state_);
  blocks_.prc.set_reference(&state_);
  blocks_.white_point.set_reference(&state_);
}

// Calculates the light of each PQ signal. A PQ signal stands for a brightness in nits. Here it is divided by the
// panel's highest brightness `white`, so that the picture becomes darker when the panel is dimmed, like any other
// picture.
void PictureCurves::build_pq_light_table(u32 white) {
  constexpr double kMax = 10'000 * 65536.0;
  light_.resize(kPixelValueCount);
  for (u32 i = 0; i < kPixelValueCount; ++i)
    light_[i] = static_cast<float>(pq_eotf(static_cast<double>(i) / kPixelValueCount) * kMax / white);
  state_.source = {.params = &kPqLightCurve, .table = light_.data()};
}

void PictureCurves::program_swap(const LayerCrossbar& picture) {
  const bool is_active = shows_quantized_surface(picture);
  if (!is_active && !state_.is_active) return;
  const u32 white = std::max(pipe_.highest_brightness, 1u << 16);
  const bool has_other_white = is_active && std::exchange(white_, white) != white;
  if (has_other_white) build_pq_light_table(white);
  if (std::exchange(state_.is_active, is_active) == is_active && !has_other_white) return;
  blocks_.blender.mark_curve_changed();
  blocks_.colour_manager.reference_changed();
  blocks_.prc.reference_changed();
  blocks_.white_point.reference_changed();
}

}  // namespace GXV
