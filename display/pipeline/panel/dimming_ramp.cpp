#include "display/pipeline/panel/dimming_ramp.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include "display/library/trace.h"

namespace GXV {

DimmingRamp::DimmingRamp(PipeServices& pipe, std::function<void()> changed)
    : pipe_(pipe), changed_(std::move(changed)), is_wanted_(pipe.properties, *this, true) {}

void DimmingRamp::did_boot() {
  is_wanted_.reset(!pipe_.is_lcd);
  pipe_.properties.add_listener(RuntimeProperty::blendOutCSCMethod, *this);
  pipe_.block_data.add<&DimmingRamp::get_record, &DimmingRamp::set_record>(37, *this);
  update_high_gray_od();
}

GXVStatus DimmingRamp::on_property_changed(RuntimeProperty, bool is_new) {
  if (is_new) update_high_gray_od();
  return GXV_OK;
}

// Switches the dimming of the layers on or off. The layers keep their full light if the host has converted the colours
// itself or if the picture bypasses the pipe's blocks.
void DimmingRamp::update_high_gray_od() {
  const bool on =
      is_wanted_ && !pipe_.properties.get(RuntimeProperty::blendOutCSCMethod) && !pipe_.is_bypassed;
  if (std::exchange(is_active_, on) != on) changed_();
}

void DimmingRamp::restart() {
  gain_ = target_ = 1;
  light_ = current_brightness_factor();
}

namespace {
float to_brightness_factor(float fraction) {
  constexpr float kMin = 0x1p-16f, kMax = 0x1p15f;  // limits of a 16.16 number
  return fraction > 0 ? std::clamp(fraction, kMin, kMax) : 1;
}
}  // namespace
void DimmingRamp::set_target_gain(float fraction) { target_ = to_brightness_factor(fraction); }
void DimmingRamp::set_default_layer_brightness(float fraction) {
  default_layer_brightness_ = to_brightness_factor(fraction);
}

bool DimmingRamp::step() {
  float next = target_;
  if (is_active_ && floor_ > 0) {
    if (is_dimming_down() && target_ >= floor_)
      next = std::max(floor_, gain_ - step_down_);
    else if (!is_dimming_down() && gain_ < target_)
      next = gain_ + step_up_;
  }
  next = std::min(next, target_);
  trace(TraceCode::dimming_step, std::bit_cast<u32>(target_), std::bit_cast<u32>(next), is_active_);
  const bool has_moved = std::exchange(gain_, next) != next;
  if (const float light = current_brightness_factor(); std::exchange(light_, light) != light)
    pipe_.request_kpe();
  return has_moved;
}

float DimmingRamp::light_compensation_factor() const { return is_active_ ? target_ / gain_ : 1; }

GXVStatus DimmingRamp::get_record(DimmingRampRecord& record) {
  const bool has_trend = trend_ >= 1;
  record = {.version = has_trend ? 2u : 1u,
            .floor = floor_ > 0 ? static_cast<u32>(std::lround((1 / floor_ - 1) * 65536)) : 0,
            .steps_down = steps_down_,
            .steps_up = steps_up_,
            .trend = has_trend ? trend_ : 0};
  return GXV_OK;
}

GXVStatus DimmingRamp::set_record(const DimmingRampRecord& record) {
  constexpr float kAtOnce = 3;
  if (record.version > 2) return GXV_UNSUPPORTED;
  trend_ = record.version == 2 ? record.trend : -1;
  steps_down_ = record.steps_down;
  steps_up_ = record.steps_up;
  step_down_ = step_up_ = kAtOnce;
  floor_ = record.floor ? 1 / (static_cast<float>(record.floor) / 65536 + 1) : 0;
  if (floor_ == 0) return GXV_OK;
  if (steps_down_) step_down_ = (1 - floor_) / static_cast<float>(steps_down_);
  if (steps_up_) step_up_ = (1 - floor_) / static_cast<float>(steps_up_);
  return GXV_OK;
}

}  // namespace GXV
