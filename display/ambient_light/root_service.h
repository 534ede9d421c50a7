// Receives all brightness commands and changes the display's brightness step by step. The coprocessor stays awake
// during a change.
#pragma once
#include "display/ambient_light/ramps.h"
#include "display/ambient_light/service.h"
#include "kit/services/registry.h"
#include "kit/work/event_source.h"

class BrightnessUtil;
class LTQAutoService;
class LTQBEVServiceEPClient;

namespace LTQ {
void setPowerAssertion(const char* owner, ZLKService& service, bool hold);
}

class LTQRootService : public LTQService {
  KIT_CLASS(LTQRootService, LTQService);

 public:
  constexpr LTQRootService() = default;

  bool start(ZLKService* provider) override;
  Ref<ZLKObject> getProperty(const ZLKObject& key, const ZLKService* requester = nullptr) const override;
  IoStatus setProperty(Ref<ZLKObject> key, Ref<ZLKObject> value,
                       const ZLKService* requester = nullptr) override;

  bool respondsToCommand(LTQ::CommandType) const override { return true; }
  Ref<ZLKObject> handleCommand(LTQ::CommandType command, LTQ::RawData payload) override;

  void addRamp(LTQRamp ramp);
  void clearRamps();
  void set_always_on_client(Ref<LTQBEVServiceEPClient> client);
  void remove_always_on_client(const LTQBEVServiceEPClient& client);
  void send_curves_to_always_on_processor();  // sends the host's brightness curves to the always-on processor

 private:
  void attach_peer(ZLKService& service);
  Ref<ZLKObject> forward_to_peers(LTQ::CommandType command, LTQ::RawData payload);
  Ref<ZLKObject> dump();
  void handle_light_sample(LTQ::CommandType command, LTQ::RawData payload);
  void start_brightness_transition(LTQ::RawData payload);
  void send_to_always_on_processor(LTQ::CommandType command, LTQ::RawData payload);
  void store_brightness_curves(std::vector<std::byte> curves);
  LTQAutoService* enabled_auto_service() const;
  Ref<ZLKArray> peers() const;

  void step();
  void end_ramps();
  void start_timer(float frequency);
  void hold_power(bool hold);

  mutable _ksq_lock lock_;  // protects the members below
  // All other objects of the class LTQService, in the order of their registration. The array is replaced, never
  // modified.
  Ref<ZLKArray> peers_;
  Ref<LTQBEVServiceEPClient> always_on_;
  std::vector<std::byte> curves_;  // the host's latest curves, for an always-on processor that connects later
  BrightnessUtil* brightness_ = nullptr;  // the service that sets the brightness; it is never terminated
  LTQAutoService* auto_service_ = nullptr;
  bool is_auto_brightness_on_ = true;

  // The members below are protected by the workloop.
  ActiveRamps ramps_;
  Ref<ZLKTimerEventSource> timer_;
  float timer_frequency_ = 0;  // 0: the timer is stopped
  float shown_nits_ = 0;       // brightness after the last step
  bool holds_power_ = false;
};
