// Controls the built-in panel: wakes it and puts it to sleep with the required sequence and delays, identifies it, and
// changes its settings. The platform expert stores its identity, so that it is read only once.
#pragma once
// needs: display/panel/identity.cpp display/panel/features.cpp
#include "display/dsi/link.h"
#include "display/panel/commands.h"
#include "display/panel/settings.h"

// The platform expert's property that contains the supply voltage.
constexpr const char* kSupplyVoltageProperty = "panel-current-vsh-value";

// The reset and the clock of the panel, which another service controls.
class PanelResetAndClock {
 public:
  virtual IoStatus assertReset(bool assert) = 0;
  virtual IoStatus enableDispRefClock(bool enable) = 0;
  // Returns the time from which the reset may be released, in microseconds.
  virtual u64 getResetReleaseTime() const = 0;

 protected:
  ~PanelResetAndClock() = default;
};

class Panel {
 public:
  // Starts with the supply voltage that setVSHValue() has stored in the platform expert's property
  // "panel-current-vsh-value", so that a new panel object uses the same voltage as the previous one.
  Panel(PanelLink& link, PanelResetAndClock& lines, ZLKService& expert, const ZLKString& tag,
        PanelSettings settings);

  // Starts the link, then the panel; returns the status of the first step that fails.
  IoStatus handleStartLink();
  void handleStopLink();

  // Sets the brightness that write_brightness() sends; may be called from any thread. During self-refresh, the panel
  // receives no commands. It therefore also receives its brightness when self-refresh begins or ends.
  void set_next_brightness(u32 level) { __atomic_store_n(&brightness_, level, __ATOMIC_SEQ_CST); }
  IoStatus write_brightness();
  // Enables or disables the control of the brightness, as soon as the display has been on for long enough.
  IoStatus enableBrightnessControl(bool enable);
  IoStatus sramUpdate(const PanelWindow& window);
  IoStatus setVSHValue(u8 value);  // sets the supply voltage: the value for the panel's register, 0 to 120
  IoStatus setHIFAEnabled(bool enable);

  // Self-refresh: the panel keeps displaying its picture while the link is off.
  bool supportsPSR() const { return settings_.power_down_offset.has_value(); }
  IoStatus enterPSR();
  IoStatus exitPSR();
  bool is_self_refreshing() const { return is_self_refreshing_; }
  void enableMIPIMux(bool enable);

  // Returns true between `handleStartLink` and `handleStopLink`, except while the panel was only woken in advance.
  bool is_enabled() const { return !was_woken_early_ && link_.getLinkStatus(); }
  bool was_woken_early() const { return was_woken_early_; }
  void set_woken_early(bool was_woken_early) { was_woken_early_ = was_woken_early; }

  const PanelSettings& settings() const { return settings_; }

 private:
  IoStatus leave_reset();
  IoStatus leave_sleep();
  IoStatus switch_on();

  IoStatus readPanelID();
  std::span<const u8> identity() const;  // empty if it is not known yet
  void read_additional_identity();
  IoStatus read_glass_serial();
  void publish_colour_accuracy_index();
  void readDBVVP();
  void send1HzDTXWorkAround();

  IoStatus sendVSHValue(u8 value);
  void enableHostPwrdn(bool enable);

  IoStatus send(PanelCommand command) { return link_.sendShortCommand(kPanelCommand, command, 0); }
  IoStatus send(PanelCommand command, u8 parameter) {
    return link_.sendShortCommand(kPanelShortWriteWithByte, command, parameter);
  }
  IoStatus send(PanelPacket type, std::initializer_list<u8> bytes) {
    return link_.sendLongCommand(type, {bytes.begin(), bytes.size()});
  }
  // Runs an action while the manufacturer's registers are accessible, and locks them again afterwards.
  template <typename Action>
  IoStatus run_with_unlocked_registers(Action action) {
    if (!settings_.open_registers) return IoStatus::unsupported;
    IoStatus status = write_panel_register(*settings_.open_registers);
    if (status == IoStatus::ok) status = action();
    const IoStatus closed = write_panel_register(*settings_.close_registers);
    return status == IoStatus::ok ? closed : status;
  }
  IoStatus write_panel_register(const PanelRegister& access);
  // Reads a register of the panel, and appends its content (at most `length` bytes) to `bytes`.
  IoStatus read(PanelCommand address, std::size_t length, std::vector<u8>& bytes);

  Ref<ZLKData> read_data_property(const char* key) const;
  void publish(const char* key, std::span<const u8> value);

  PanelLink& link_;
  PanelResetAndClock& lines_;
  ZLKService& expert_;
  const ZLKString& tag_;
  const PanelSettings settings_;
  Ref<ZLKData> identity_;  // a copy, because the host may change the platform expert's property
  bool was_woken_early_ = false;
  u64 sleep_ended_ = 0;  // when the panel was woken from sleep, in microseconds
  // Time from which the brightness may be controlled, in microseconds; 0: allowed now.
  u64 backlight_allowed_ = 0;
  u8 supply_voltage_ = 120;
  bool has_supply_voltage_ = false, is_voltage_pending_ = false;
  bool is_self_refreshing_ = false;
  static constexpr u32 kNone = ~0u;
  u32 brightness_ = kNone;  // last brightness level, or kNone; accessed atomically
};

// Determines the number of a panel's parameter set from the second and the first byte of the panel's identity.
IoStatus decodePanelIndex(const ZLKString& tag, u8 second, u8 first, u32* index);
