#include "display/pipeline/panel/brightness_scale.h"

#include <algorithm>
#include <cstring>

#include "display/library/log.h"
#include "display/library/trace.h"

u32 brightness_gain(const BrightnessGainParams& parameters, u32 part, u32 level) {
  double strength = part / 65536.0, nits = level / 65536.0;
  if (strength > 1) strength = std::min((strength - 1) * parameters.slope + 1, parameters.most);
  if (nits != 0) nits = std::max(nits, parameters.lowest);
  return static_cast<u32>(std::min(strength * (parameters.is_dark ? 0 : nits), parameters.highest) * 65536);
}

namespace GXV {
namespace {
// How much of the compensation for the white point is applied at each brightness; 1: all of it
constexpr struct {
  float nits, part;
} kWhitePointCompensationShares[] = {{0, 0.31f},   {100, 0.31f}, {126, 0.46f}, {178, 0.54f}, {213, 0.56f},
                                     {388, 0.66f}, {563, 0.76f}, {640, 0.86f}, {750, 1}};

float white_point_compensation_share(float nits) {
  const auto* next = std::begin(kWhitePointCompensationShares) + 1;
  while (next + 1 != std::end(kWhitePointCompensationShares) && next->nits < nits) ++next;
  const float fraction = std::min((nits - next[-1].nits) / (next->nits - next[-1].nits), 1.0f);
  return next[-1].part + (next->part - next[-1].part) * fraction;
}
}  // namespace

u32 BrightnessScale::scale() const {
  constexpr float kMax = 0x1p31f;
  const float part = white_point_compensation_share(static_cast<float>(level_) / 65536);
  const float scale = (part * (65536.0f / static_cast<float>(white_)) + 1 - part) * light_compensation_;
  return static_cast<u32>(std::min(scale * 65536.0f + 0.5f, kMax));
}

void BrightnessScale::brightness_changed(u32 level) {
  level_ = level;
  has_changed_ = true;
  update_correction();
  update_brightness_scale();
}

// If the panel can't be as dark as requested, the picture is made darker instead.
void BrightnessScale::update_correction() {
  const u32 lowest = static_cast<u32>(panel_.lowest * kFixedPointOne);
  correction_.set_base_factor(is_dimmed_digitally() ? static_cast<u32>((u64{level_} << 16) / lowest)
                                                    : kFixedPointOne);
}

// Returns the factor by which the colour compensation multiplies the requested brightness to get the brightness of the
// backlight. If the pixels themselves are dimmed, the backlight must not follow the requested brightness. The factor is
// then divided by the requested brightness, so that the multiplication cancels it out.
u32 BrightnessScale::backlight_factor(u32 scale) const {
  if (!pipe_.pcc_brightness_mode()) return scale;
  const u64 part = (u64{level_} << 16) / std::max(pipe_.highest_brightness, 1u);
  return part ? static_cast<u32>((u64{scale} << 16) / part) : 0;
}

void BrightnessScale::update_brightness_scale() {
  if (const u32 white = pipe_.white_luminance; std::exchange(white_, white) != white) mark_changed();
  if (!std::exchange(has_changed_, false)) return;
  const u32 scale = this->scale();
  shown_nits_ = std::min(static_cast<float>(brightness_gain(panel_, scale, level_)) / 65536, limit_);
  trace(TraceCode::brightness_scale, level_, scale, static_cast<u32>(shown_nits_ * 65536));
  show_(shown_nits_);
  compensator_.set_factor(backlight_factor(scale));
  if (std::exchange(published_, scale) != scale) pipe_.publish_brightness_scale(scale);
}

void BrightnessScale::set_light_compensation(float factor) {
  if (std::exchange(light_compensation_, factor) == factor) return;
  mark_changed();
  update_brightness_scale();
}

void BrightnessScale::set_brightness_limit(float nits) {
  limit_ = std::min(nits, static_cast<float>(panel_.highest));
  mark_changed();
  pipe_.request_kpe();
}

bool BrightnessScale::update_brightness_limits() {
  const auto limits = pipe_.get_bright_extrema();
  const u32 lowest = limits.lowest.value_or(5 << 16), highest = limits.highest.value_or(650 << 16);
  log_error("%s: min_bright 0x%x %strusted, max_bright 0x%x %strusted\n", "get_bright_extrema", lowest,
            limits.lowest ? "" : "not ", highest, limits.highest ? "" : "not ");
  panel_.lowest = lowest / 65536.0;
  panel_.highest = highest / 65536.0;
  limit_ = static_cast<float>(panel_.highest);
  pipe_.highest_brightness = highest;
  update_correction();
  mark_changed();
  return limits.lowest || limits.highest;
}

}  // namespace GXV
