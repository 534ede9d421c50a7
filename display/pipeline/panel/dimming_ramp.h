// Reduces the brightness of the layers, so that content that is brighter than white can be shown. The host sets the
// target, and can request that it is reached in steps. During these steps, the panel's own brightness compensates for
// the difference between the current step and the target.
#pragma once
#include "display/block_base/block.h"
#include "display/pipeline/panel/dimming_records.h"

namespace GXV {

class DimmingRamp final : PropertyOwner, PropertyListener {
 public:
  static constexpr u32 kPeriod = 16'000;  // microseconds between two steps

  // `changed` is called when the dimming is switched on or off. It must call `step` to apply the change.
  DimmingRamp(PipeServices& pipe, std::function<void()> changed);

  void did_boot();
  void restart();  // resets the gain; called when the display was without power
  void set_target_gain(float fraction);
  // Sets a fixed factor for the light of the layers, which replaces the gain while the dimming is off. 0 counts as 1.
  void set_default_layer_brightness(float fraction);
  bool step();  // returns whether the gain has changed
  // The host can report the trend of the picture's brightness (DimmingRampRecord::trend). If the trend is at least
  // `limit` or unknown, the gain decreases in steps. Otherwise, and without this call, it reaches a lower target in a
  // single step.
  void set_brightness_trend_limit(s32 limit) { trend_limit_ = limit; }

  bool is_active() const { return is_active_; }
  float target_gain() const { return target_; }
  float gain() const { return gain_; }
  float light_compensation_factor()
      const;  // returns the factor by which the panel must be brighter during the steps
  // Returns the factor by which the layers are dimmed; 1: not dimmed. While the dimming is on, this is the gain.
  const float& light() const { return light_; }

  GXVStatus get_record(DimmingRampRecord& record);
  GXVStatus set_record(const DimmingRampRecord& record);

 private:
  GXVStatus on_property_changed(RuntimeProperty, bool is_new) override;
  void on_property_set(RuntimeProperty) override { update_high_gray_od(); }
  void update_high_gray_od();
  float current_brightness_factor() const { return is_active_ ? gain_ : default_layer_brightness_; }
  bool is_dimming_down() const { return trend_limit_ && (trend_ < 0 || trend_ >= *trend_limit_); }

  PipeServices& pipe_;
  const std::function<void()> changed_;
  float gain_ = 1, target_ = 1, default_layer_brightness_ = 1, light_ = 1;
  float floor_ = 0, step_down_ = 0, step_up_ = 0;
  u32 steps_down_ = 0, steps_up_ = 0;
  s32 trend_ = 0;
  std::optional<s32> trend_limit_;
  bool is_active_ = false;
  Property<RuntimeProperty::enableHighGrayOD> is_wanted_;
};

}  // namespace GXV
