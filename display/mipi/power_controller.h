// Controls the power of the built-in panel. The panel's services exist while it has power.
#pragma once
#include "display/av/power_controller.h"
#include "display/panel/supplies.h"

class VelkoPYXSynopsysMIPIDSIController;

class VelkoPYXMIPIPowerController : public VelkoPYXAVPowerController {
  KIT_CLASS(VelkoPYXMIPIPowerController, VelkoPYXAVPowerController);

 public:
  bool start(ZLKService* provider) override;

  IoStatus assertReset(bool assert) override { return supplies_.assertReset(assert); }
  PanelSupplies& supplies() { return supplies_; }

 protected:
  IoStatus handleSetPower(bool on, u64* earliest_light) override;

 private:
  IoStatus switch_power(bool on, u64* earliest_light);
  IoStatus switch_on();
  IoStatus panelPowerSequence(bool on);
  void prepare_for_panic();
  void publish();

  VelkoPYXSynopsysMIPIDSIController* controller_ = nullptr;
  PanelSupplies supplies_;
  bool is_switching_ = false;  // protected by the gate
};
