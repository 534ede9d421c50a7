// The controller of the link to the built-in panel. It reads the settings of the link. While the panel has power
// (power_controller.h), a PYXMIPIDevice represents the panel for other services.
#pragma once
#include "display/av/controller.h"
#include "display/dsi/link.h"
#include "display/mipi/power_controller.h"
#include "display/nub/dsi_root_nub.h"
#include "display/panel/aggressor_table.h"
#include "kit/work/interrupt_source.h"

class VelkoPYXSynopsysMIPIDSIController : public PYXAVController, private PanelLink::Owner {
  KIT_CLASS(VelkoPYXSynopsysMIPIDSIController, PYXAVController);

 public:
  constexpr VelkoPYXSynopsysMIPIDSIController() = default;

  void stop(ZLKService* provider) override;
  // Forwards messages to the services that are attached to this one.
  void message(u32 type, u64 argument, ZLKService& sender) override;

  u32 getLocation() const override { return kAvEmbedded; }
  u32 getTransport() const override { return kAvMipi; }
  IoStatus getPower(bool& on) override {
    on = link_.getLinkStatus();
    return IoStatus::ok;
  }
  IoStatus setPower(bool on) override;
  bool getLinkStatus(const PYXAVDevice&, u32) override { return link_.getLinkStatus(); }

  // Waits until a change by setPower() is complete.
  bool has_device() {
    return getWorkloop()->runExclusiveAction(is_switching_, [this] { return static_cast<bool>(device_); });
  }

  PanelLink& link() { return link_; }
  VelkoPYXMIPIPowerController& getPowerController() const { return *power_controller_; }
  u32 getDisplayID() const;
  void setAggressorTable(Ref<VelkoPYXMIPISACAggressorTable> table);  // null if the rate of the link is fixed
  IoStatus setPLLFreq(u32 row);

 protected:
  bool handleStart(ZLKService* provider) override;

 private:
  struct PanelVariant;  // a variant of the panel, which may have its own settings

  void read_settings();
  void start_link();
  Ref<ZLKInterruptEventSource> connect(u32 line, bool (PanelLink::*handle)());
  void set_link_power(bool on) override;
  void route_link_interrupts(bool on) override;
  void set_link_interrupts(bool on) override;
  bool start_power_controller();
  static void stop_display(const ZLKService& device);

  VelkoPYXSynopsysMIPIDSIRootNub* nub_ = nullptr;
  Ref<VelkoPYXMIPIPowerController> power_controller_;
  Ref<ZLKService> device_;     // exists while the panel has power; protected by the gate
  bool is_switching_ = false;  // whether setPower() is active; protected by the gate
  Ref<ZLKInterruptEventSource> host_interrupt_, queue_interrupt_;
  Ref<VelkoPYXMIPISACAggressorTable> rates_;  // protected by the gate
  PanelLink link_;

  struct Mode {
    DisplayTiming timing;
    LinkSettings link;
  };
  Mode modes_[2]{};  // the second mode is only used if `has_low_power_` is set
  bool has_low_power_ = false;
  std::vector<PhySetting> phy_;
};
