// Switches a display for the host and for the display pipe. The supplies belong to the system management controller, for
// whose service it looks; it registers when it has found that. Some displays have a supply at the host's side, too.
#pragma once
#include "display/av/base/log.h"
#include "display/av/base/names.h"
#include "display/av/host/ep_client.h"
#include "kit/system/smc.h"

class VelkoPYXAVPowerController : public ZLKService, public PYXAVDelegate {
  KIT_CLASS(VelkoPYXAVPowerController, ZLKService);

 public:
  bool start(ZLKService* provider) override;
  void willTerminate(ZLKService* provider) override;

  IoStatus setPower(bool on) { return handleSetPower(on); }
  virtual IoStatus assertReset(bool assert) = 0;

  u32 getLocation() const override { return kAvEmbedded; }

 protected:
  virtual IoStatus handleSetPower(bool on) = 0;
  virtual void use_management_controller(Ref<ZLKSMCService> service) = 0;  // null: it has gone

  void registerSMCNotifications();
  IoStatus setRemoteDisplayPower(u32 first, u32 second);  // the host's answer

  AVLogSettings log_;

 private:
  void meet(ZLKSMCService& service);
  void part(ZLKSMCService& service);

  Ref<PYXAVEPClient> client_;
  Ref<ZLKServiceNotification> published_, terminated_;
  Ref<ZLKSMCService> held_;  // belongs to the gate
};
