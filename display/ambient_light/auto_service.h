// Keeps the display as bright as the light around it wants while the host leaves that to the coprocessor, and moves it
// for the host when it takes over or hands back. How bright it is, the display knows.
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

  // What the root makes of commands; nothing if the brightness stays as it is.
  std::optional<LTQRamp> evaluate(float lux, bool is_forced);
  LTQRamp make_transition(float seconds);
  void forget_ramp();          // it takes no further step
  bool follows_light() const;  // with a ramp of its own accord

 private:
  enum AotState : u32 { kAlwaysOn = 1 };

  void set_curves(LTQ::RawData payload);
  void set_nits(LTQ::RawData payload, bool is_target);
  LTQRamp make_ramp(float seconds, const char* name);

  float current_nits() const;  // as if every ramp were over

  u32 aot_state_ = 0;
  mutable _ksq_lock lock_;  // guards what follows
  BrightnessCurve curves_[3] = {{}, kUsualCurve, {}};
  std::optional<float> ramp_end_;  // of the one under way
  float target_nits_ = 0;
  float lux_ = 0;
  bool is_in_transition_ = false;
};
