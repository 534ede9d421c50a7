// Adapts the display's brightness to the ambient light, unless the host controls the brightness itself. Also changes
// the brightness when the host takes over this control or hands it back. The current brightness is read from the
// display.
#pragma once
#include "common/brightness.h"
#include "display/ambient_light/perception.h"
#include "display/ambient_light/ramps.h"
#include "display/ambient_light/service.h"

class LTQAutoService : public LTQService {
  KIT_CLASS(LTQAutoService, LTQService);

 public:
  constexpr LTQAutoService() = default;

  bool start(ZLKService* provider) override;
  bool respondsToCommand(LTQ::CommandType command) const override;
  Ref<ZLKObject> handleCommand(LTQ::CommandType command, LTQ::RawData payload) override;
  IoStatus setLTQProperty(const ZLKObject& key, ZLKObject* value) override;
  Ref<ZLKObject> copyLTQProperty(const ZLKObject& key) override;

  // Called by the root service for each light sample. Returns the ramp to the new brightness, or nothing if the
  // brightness does not change.
  std::optional<LTQRamp> evaluate(float lux, bool is_forced);
  // Evaluates the last sample that has arrived during a transition, if the transition has ended.
  std::optional<LTQRamp> evaluate_delayed_sample();
  LTQRamp make_transition(float seconds);
  void reset_ramp();                // stops the current ramp
  bool has_automatic_ramp() const;  // whether a ramp is running because the ambient light has changed

 private:
  enum AlwaysOnState : u32 { kAlwaysOn = 1 };

  void set_brightness_curves(LTQ::RawData payload);
  void set_brightness_nits(LTQ::RawData payload, bool is_target);
  LTQRamp make_ramp(float seconds, const char* name);

  float current_nits() const;  // the target of the current ramp, or else the display's brightness

  u32 aot_state_ = 0;
  mutable _ksq_lock lock_;  // protects the members below
  BrightnessCurve curves_[3] = {{}, kDefaultCurve, {}};
  std::optional<float> ramp_end_;  // target of the current ramp, in nits
  float target_nits_ = 0;
  float lux_ = 0;
  bool is_in_transition_ = false;
  struct DelayedSample {
    float lux;
    bool is_forced;
  };
  std::optional<DelayedSample> delayed_;  // arrived during the current transition
};
