#include "display/panel/panel.h"

#include <functional>

#include "common/bytes.h"
#include "display/av/base/log.h"
#include "display/panel/pause.h"
#include "kit/log.h"

namespace {
IoStatus log_failed_step(const char* step, IoStatus status) {
  if (status != IoStatus::ok)
    AV_LOG_FOR(AVClass::service, kAvError, "handleStartLink", "Failed %s ret=%x", step,
               static_cast<u32>(status));
  return status;
}
}  // namespace

Panel::Panel(PanelLink& link, PanelResetAndClock& lines, ZLKService& expert, const ZLKString& tag,
             PanelSettings settings)
    : link_(link), lines_(lines), expert_(expert), tag_(tag), settings_(std::move(settings)) {
  if (const auto voltage = read_data_property(kSupplyVoltageProperty); voltage && voltage->getLength()) {
    supply_voltage_ = static_cast<u8>(voltage->bytes()[0]);
    has_supply_voltage_ = true;
  }
}

IoStatus Panel::handleStartLink() {
  const struct {
    const char* name;
    std::function<IoStatus()> run;
  } steps[] = {{"enableInterface", [&] { return link_.enableInterface(true); }},
               {"enableDispRefClock", [&] { return lines_.enableDispRefClock(true); }},
               {"assertReset", [&] { return leave_reset(); }},
               {"enableHighSpeedMode", [&] { return link_.enableHighSpeedMode(true); }},
               {"readPanelID", [&] { return readPanelID(); }},
               {"enableSleepMode", [&] { return leave_sleep(); }},
               {"sramUpdate", [&] { return sramUpdate(settings_.window); }},
               {"enableBrightnessControl", [&] { return enableBrightnessControl(true); }},
               {"enableDisplayMode", [&] { return switch_on(); }},
               {"enableVideo", [&] { return link_.enableVideo(true); }}};
  // The panel has no picture yet, so the end of self-refresh must not restore the brightness from before the start.
  __atomic_store_n(&brightness_, kNone, __ATOMIC_SEQ_CST);
  for (const auto& [name, run] : steps)
    if (const IoStatus status = run(); status != IoStatus::ok) return log_failed_step(name, status);
  backlight_allowed_ = pyx_time_now_us() + u64{settings_.delays.display_on_to_backlight} * 1000;
  return IoStatus::ok;
}

IoStatus Panel::leave_reset() {
  pause_until(lines_.getResetReleaseTime());
  const IoStatus status = lines_.assertReset(false);
  if (status == IoStatus::ok) pause_milliseconds(6);
  return status;
}

IoStatus Panel::leave_sleep() {
  pause_milliseconds(1);
  if (const IoStatus status = send(kPanelExitSleep); status != IoStatus::ok) return status;
  sleep_ended_ = pyx_time_now_us();
  pause_milliseconds(6);
  if (settings_.needs_voltages) readDBVVP();
  if (settings_.needs_refresh_workaround) send1HzDTXWorkAround();
  return IoStatus::ok;
}

IoStatus Panel::switch_on() {
  if (has_supply_voltage_) ignore(sendVSHValue(supply_voltage_));
  is_voltage_pending_ = false;
  pause_until(sleep_ended_ + u64{settings_.delays.sleep_out_to_display_on} * 1000);
  return send(kPanelDisplayOn);
}

void Panel::handleStopLink() {
  if (is_self_refreshing_) ignore(exitPSR());  // otherwise the panel would not receive the following commands
  ignore(send(kPanelDisplayOff));
  pause_milliseconds(settings_.delays.display_off_to_sleep_in);
  ignore(send(kPanelEnterSleep));
  const u64 asleep = pyx_time_now_us() + u64{settings_.delays.sleep_in_to_reset} * 1000;
  ignore(link_.enableHighSpeedMode(false));
  ignore(link_.enableInterface(false));
  pause_until(asleep);
  ignore(lines_.enableDispRefClock(false));
  ignore(lines_.assertReset(true));
}

IoStatus Panel::write_panel_register(const PanelRegister& access) {
  return send(static_cast<PanelCommand>(access.command), static_cast<u8>(access.parameter));
}

IoStatus Panel::sramUpdate(const PanelWindow& window) {
  const auto range = [this](PanelCommand command, u32 first, u32 last) {
    return send(kPanelGenericLongWrite, {command, static_cast<u8>(first >> 8), static_cast<u8>(first),
                                         static_cast<u8>(last >> 8), static_cast<u8>(last)});
  };
  const IoStatus status = range(kPanelSetColumnAddress, window.first_column, window.last_column);
  return status == IoStatus::ok ? range(kPanelSetPageAddress, window.first_page, window.last_page) : status;
}

Ref<ZLKData> Panel::read_data_property(const char* key) const {
  return _ZLKDynamicCast<ZLKData>(expert_.getPropertyByName(key));
}
void Panel::publish(const char* key, std::span<const u8> value) {
  expert_.setPropertyByName(key, ZLKData::withBytes(std::as_bytes(value)));
}
