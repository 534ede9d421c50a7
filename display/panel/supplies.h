// The power supplies, the reset and the clock of the built-in panel. They are switched by writing values to keys of the
// system management controller. Lines without a key are not changed, and nothing is changed while that controller is
// not available.
#pragma once
#include "display/panel/panel.h"
#include "kit/system/smc.h"

struct SmcLineSwitch {
  u32 key, on, off;
};

struct PanelSupplySettings {
  std::optional<SmcLineSwitch> reset;  // "on" releases the reset
  std::optional<SmcLineSwitch> clock, vdd, dvdd, vci;
  struct {  // delays in microseconds
    u32 vdd_to_vci, vci_to_dvdd, power_to_reset;
  } delays;
  bool needs_remote_power;
};
// Reads the settings from the properties of `service`. A property "TAG-ID-vdd-vtg", with `tag` and the hexadecimal
// `display_id` in its name, replaces "vdd-power" for that display.
PanelSupplySettings read_supply_settings(const ZLKService& service, const ZLKString& tag, u32 display_id);

class PanelSupplies : public PanelResetAndClock {
 public:
  // Returns null if there is no system management controller.
  using FindControllerCallback = std::function<Ref<ZLKSMCService>()>;

  void start(const PanelSupplySettings& settings, FindControllerCallback controller) {
    settings_ = settings;
    controller_ = std::move(controller);
  }

  IoStatus set_panel_power(bool on, const std::function<IoStatus(bool on)>& switch_remote);

  bool are_all_on() const { return are_on_; }  // whether all supplies are on
  // Returns whether the supplies are known to be off. Without the system management controller, their state is unknown.
  bool are_all_off() const { return !are_on_ && controller_(); }
  // Returns the last error that occurred while one of the lines was being switched, or `ok` if there was none since the
  // last attempt to switch the supplies on.
  IoStatus last_error() const { return last_error_; }

  IoStatus assertReset(bool assert) override;
  IoStatus enableDispRefClock(bool enable) override;
  u64 getResetReleaseTime() const override { return reset_release_; }
  const PanelSupplySettings& settings() const { return settings_; }

 private:
  // `function` is shown in the log if this fails.
  IoStatus write(const std::optional<SmcLineSwitch>& line, bool on,
                 const char* function = __builtin_FUNCTION());
  IoStatus write_supply(const std::optional<SmcLineSwitch>& line, bool on) {
    return write(line, on, "panelPowerSequence");
  }
  bool can_switch(const std::optional<SmcLineSwitch>& line) const { return line && controller_(); }
  IoStatus switch_on();
  IoStatus switch_off();

  PanelSupplySettings settings_{};
  bool are_on_ = false;
  IoStatus last_error_ = IoStatus::ok;
  u64 reset_release_ = 0;  // time from which the reset may be released, in microseconds
  FindControllerCallback controller_;
};
