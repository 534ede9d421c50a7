// Switches a display for the host and for the display pipe. The supplies belong to the system management controller, for
// whose service it looks; it registers when it has found that. Some displays have a supply at the host's side, too.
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

  // When it goes on: the time, in ticks, from which on the display may be lit; 0: at once.
  IoStatus setPower(bool on, u64* earliest_light = nullptr) { return handleSetPower(on, earliest_light); }
  virtual IoStatus assertReset(bool assert) = 0;

  u32 getLocation() const override { return kAvEmbedded; }

 protected:
  virtual IoStatus handleSetPower(bool on, u64* earliest_light) = 0;
  void registerSMCNotifications();
  Ref<ZLKSMCService> management_controller() const { return management_controller_.get(); }  // perhaps null
  IoStatus setRemoteDisplayPower(u32 first, u32 second);  // the host's answer

  AVLogSettings log_;

 private:
  Ref<PYXAVEPClient> client_;
  WatchedService<ZLKSMCService> management_controller_;
};
