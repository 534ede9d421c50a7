// The panel's supplies, its reset and its clock. The system management controller switches them, each by a key; what has
// no key, or while there is no controller, is left alone.
#pragma once
#include "display/panel/panel.h"
#include "kit/system/smc.h"

struct SwitchedLine {
  u32 key, on, off;
};

struct PanelSupplySettings {
  std::optional<SwitchedLine> reset;  // on: it is released
  std::optional<SwitchedLine> clock, vdd, dvdd, vci;
  struct {  // microseconds
    u32 vdd_to_vci, vci_to_dvdd, power_to_reset;
  } delays;
  bool needs_remote_power;
};
// Some displays have a supply of their own, which is named after them.
PanelSupplySettings read_supply_settings(const ZLKService& service, const ZLKString& tag, u32 display_id);

class PanelSupplies : public PanelLines {
 public:
  using Controller = std::function<Ref<ZLKSMCService>()>;  // null while there is none

  void start(const PanelSupplySettings& settings, Controller controller) {
    settings_ = settings;
    controller_ = std::move(controller);
  }

  IoStatus switch_panel(bool on, const std::function<IoStatus(bool on)>& switch_remote);

  bool are_on() const { return are_on_; }  // all of them
  // Without a controller, nobody knows: the supplies may always be on.
  bool are_off() const { return !are_on_ && controller_(); }
  IoStatus refusal() const { return refusal_; }  // of the last line since they went on that was not switched

  IoStatus assertReset(bool assert) override;
  IoStatus enableDispRefClock(bool enable) override;
  u64 getResetReleaseTime() const override { return reset_release_; }
  const PanelSupplySettings& settings() const { return settings_; }

 private:
  IoStatus write(const std::optional<SwitchedLine>& line, bool on);
  bool can_switch(const std::optional<SwitchedLine>& line) const { return line && controller_(); }
  IoStatus switch_on();
  IoStatus switch_off();

  PanelSupplySettings settings_{};
  bool are_on_ = false;
  IoStatus refusal_ = IoStatus::ok;
  u64 reset_release_ = 0;  // microseconds
  Controller controller_;
};
