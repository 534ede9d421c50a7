// Layers may give only a part of their light, which leaves room for what is brighter than white. The host says which part. It
// is reached by steps where the host wants that, and meanwhile the panel makes up for the difference.
#pragma once
#include "display/block_base/block.h"
#include "display/pipeline/panel/dimming_records.h"

namespace GXV {

class DimmingRamp final : PropertyOwner, PropertyListener {
 public:
  static constexpr u32 kPeriod = 16'000;  // microseconds from step to step

  // `changed` is called when it has been switched on or off, and is to take a step.
  DimmingRamp(PipeServices& pipe, std::function<void()> changed);

  void did_boot();
  void restart();  // the display had no power
  void set_target(float part);
  void set_plain_light(float part);  // that layers give while it is off; 0: all
  bool step();                       // whether it has moved
  // A pipe that reports which way its pictures go: from this trend on the gain falls.
  void follow_trend(s32 limit) { trend_limit_ = limit; }

  bool is_active() const { return is_active_; }
  float target() const { return target_; }
  float gain() const { return gain_; }
  float missing_light() const;                   // that the panel makes up for, as a factor
  const float& light() const { return light_; }  // that layers give: the gain, while it is on

  GXVStatus get_record(DimmingRampRecord& record);
  GXVStatus set_record(const DimmingRampRecord& record);

 private:
  GXVStatus property_changed(RuntimeProperty, bool is_new) override;
  void property_set(RuntimeProperty) override { update_high_gray_od(); }
  void update_high_gray_od();
  float light_now() const { return is_active_ ? gain_ : plain_light_; }
  bool is_falling() const { return trend_limit_ && (trend_ < 0 || trend_ >= *trend_limit_); }

  PipeServices& pipe_;
  const std::function<void()> changed_;
  float gain_ = 1, target_ = 1, plain_light_ = 1, light_ = 1;
  float floor_ = 0, step_down_ = 0, step_up_ = 0;
  u32 steps_down_ = 0, steps_up_ = 0;
  s32 trend_ = 0;
  std::optional<s32> trend_limit_;
  bool is_active_ = false;
  Property<RuntimeProperty::enableHighGrayOD> is_wanted_;
};

}  // namespace GXV
