// Switches the power of a display for the host and the display pipe. The system management controller controls the
// supplies. This service registers itself once the service of that controller exists. Some displays also have a supply
// that the host controls.
#pragma once
#include "display/av/base/log.h"
#include "display/av/base/names.h"
#include "display/av/host/ep_client.h"
#include "kit/services/watched_service.h"
#include "kit/system/smc.h"

class VelkoPYXAVPowerController : public ZLKService, public PYXAVDelegate {
  KIT_CLASS(VelkoPYXAVPowerController, ZLKService);

 public:
  bool start(ZLKService* provider) override;
  void willTerminate(ZLKService* provider) override;

  // When the display is switched on, `earliest_light` returns the time in ticks from which it may be lit; 0:
  // immediately.
  IoStatus setPower(bool on, u64* earliest_light = nullptr) { return handleSetPower(on, earliest_light); }
  virtual IoStatus assertReset(bool assert) = 0;

  u32 getLocation() const override { return kAvEmbedded; }

 protected:
  virtual IoStatus handleSetPower(bool on, u64* earliest_light) = 0;
  void registerSMCNotifications();
  // Returns the service of the system management controller, or null while that service does not exist.
  Ref<ZLKSMCService> management_controller() const { return management_controller_.get(); }
  // Asks the host to switch the supply that it controls, and returns the host's answer. `first` is 1 to switch the
  // supply on and 0 to switch it off; `second` is always 0.
  IoStatus setRemoteDisplayPower(u32 first, u32 second);

  AVLogSettings log_;

 private:
  Ref<PYXAVEPClient> client_;
  WatchedService<ZLKSMCService> management_controller_;
};
