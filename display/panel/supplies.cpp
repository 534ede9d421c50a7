#include "display/panel/supplies.h"

#include <cstdio>

#include "display/av/base/log.h"
#include "display/panel/pause.h"
#include "kernel/time/timer.h"
#include "kit/log.h"
#include "kit/services/data_property.h"

PanelSupplySettings read_supply_settings(const ZLKService& service, const ZLKString& tag, u32 display_id) {
  constexpr u32 kNoDisplay = ~0u;
  const auto line = [&](const char* key) { return find_record<SmcLineSwitch>(service, key); };
  std::optional<SmcLineSwitch> own_vdd;
  if (display_id != kNoDisplay) {
    char key[64];
    std::snprintf(key, sizeof key, "%s-%x-vdd-vtg", tag.getCStringNoCopy(), display_id);
    own_vdd = line(key);
  }
  return {.reset = line("reset-gpio"),
          .clock = line("refclk-gpio"),
          .vdd = own_vdd ? own_vdd : line("vdd-power"),
          .dvdd = line("dvdd-power"),
          .vci = line("vci-power"),
          .delays = {.vdd_to_vci = find_u32(service, "vdd-to-vci-delay", 1500),
                     .vci_to_dvdd = find_u32(service, "vci-to-dvdd-delay", 54000),
                     .power_to_reset = find_u32(service, "power-to-reset-delay", 1500)},
          .needs_remote_power = find_u32(service, "requires-remote-power", 0) != 0};
}

// Switches a supply on or off. If the coprocessor sleeps in the meantime, the write fails, and is repeated when the
// coprocessor has woken up.
IoStatus PanelSupplies::write(const std::optional<SmcLineSwitch>& line, bool on, const char* function) {
  const auto controller = controller_();
  if (!line || !controller) return IoStatus::ok;
  const u32 value = on ? line->on : line->off;
  const auto write_once = [&] { return controller->smcWriteKey(line->key, &value, sizeof value); };
  IoStatus status = write_once();
  while (status == IoStatus::not_running) {
    controller->wait_until_powered();
    status = write_once();
  }
  if (status != IoStatus::ok) {
    last_error_ = status;
    AV_LOG_FOR(AVClass::controller, kAvError, function, "ret=%x", static_cast<u32>(status));
  }
  return status;
}

// Stops at the first supply that fails. The supplies that were already switched on stay on.
IoStatus PanelSupplies::switch_on() {
  IoStatus status = write_supply(settings_.dvdd, true);
  if (status == IoStatus::ok) status = write_supply(settings_.vdd, true);
  if (status != IoStatus::ok || !settings_.vci) return status;
  pyx_delay(settings_.delays.vdd_to_vci, 1000);
  return write_supply(settings_.vci, true);
}

IoStatus PanelSupplies::switch_off() {
  IoStatus status = write_supply(settings_.vdd, false);
  if (status == IoStatus::ok) status = write_supply(settings_.vci, false);
  if (status != IoStatus::ok || !settings_.dvdd) return status;
  pyx_delay(settings_.delays.vci_to_dvdd, 1000);
  return write_supply(settings_.dvdd, false);
}

IoStatus PanelSupplies::set_panel_power(bool on, const std::function<IoStatus(bool on)>& switch_remote) {
  are_on_ = false;
  const auto remote = [&] { return settings_.needs_remote_power ? switch_remote(on) : IoStatus::ok; };
  if (!on) {
    const IoStatus status = switch_off();
    return status == IoStatus::ok ? remote() : status;
  }
  const bool has_controller = static_cast<bool>(controller_());
  ignore(assertReset(true));
  last_error_ = IoStatus::ok;
  IoStatus status = remote();
  if (status == IoStatus::ok && has_controller) status = switch_on();
  are_on_ = status == IoStatus::ok && has_controller;
  if (status == IoStatus::ok) reset_release_ = pyx_time_now_us() + settings_.delays.power_to_reset;
  return status;
}

IoStatus PanelSupplies::assertReset(bool assert) {
  const IoStatus status = write(settings_.reset, !assert);
  if (status == IoStatus::ok && can_switch(settings_.reset))
    AV_LOG_FOR(AVClass::controller, kAvInfo, __func__, "%s %sasserted", __func__, assert ? "" : "de-");
  return status;
}

IoStatus PanelSupplies::enableDispRefClock(bool enable) {
  if (const IoStatus status = write(settings_.clock, enable); status != IoStatus::ok) return status;
  if (can_switch(settings_.clock))
    AV_LOG_FOR(AVClass::controller, kAvInfo, __func__, "%s %sable", __func__, enable ? "en" : "dis");
  _ksq_delay_ticks(100);  // waits until the clock is stable
  return IoStatus::ok;
}
