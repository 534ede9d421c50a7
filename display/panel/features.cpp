// Changes the settings of a panel that is awake.
#include <algorithm>

#include "display/av/base/log.h"
#include "display/panel/panel.h"
#include "display/panel/pause.h"
#include "display/platform/devices.h"
#include "kernel/devices/window.h"
#include "kernel/time/timer.h"
#include "kit/log.h"

namespace {
struct BrightnessBytes {
  u8 first, second;
};
// An incorrect calibration can result in levels above the maximum of the encoding. They are reduced to the maximum. If
// only their upper bits were cut off, the panel could become dark.
BrightnessBytes encode_brightness(u32 level, u32 encoding) {
  const auto byte = [](u32 value) { return static_cast<u8>(value); };
  const auto limit = [&level](u32 highest) { level = std::min(level, highest); };
  switch (encoding) {
    case 8: limit(0xFF); return {byte(level), 0};
    case 10: limit(0x3FF); return {byte(level >> 2), byte(level & 3)};
    case 11: limit(0xFFFF); return {byte(level), byte(level >> 8)};
    default: ZLKPanic("Unsupported Backlight level encoding");
  }
}

IoStatus report(IoStatus status, const char* function = __builtin_FUNCTION()) {
  if (status != IoStatus::ok)
    AV_LOG_FOR(AVClass::service, kAvError, function, "error = 0x%x", static_cast<u32>(status));
  return status;
}

void set_control_bit(u32 offset, bool on) {
  const u64 address = power_control_window.base + offset;
  write_register32(address, (read_register32(address) & ~1u) | on);
}
}  // namespace

IoStatus Panel::write_brightness() {
  const u32 level = __atomic_load_n(&brightness_, __ATOMIC_SEQ_CST);
  if (level == kNone || is_self_refreshing_) return IoStatus::ok;
  const auto [first, second] = encode_brightness(level, settings_.brightness_encoding);
  return report(send(kPanelGenericLongWrite, {kPanelBrightness, first, second}),
                "setBrightnessLevelOccurred");
}

IoStatus Panel::enableBrightnessControl(bool enable) {
  constexpr u8 kControlled = 0x20;
  pause_until(std::exchange(backlight_allowed_, 0));
  return report(send(kPanelBrightnessControl, enable ? kControlled : u8{}));
}

IoStatus Panel::setVSHValue(u8 value) {
  constexpr u8 kHighest = 120;
  if (value == supply_voltage_) return IoStatus::ok;
  if (value > kHighest) {
    AV_LOG_FOR(AVClass::service, kAvWarning, __func__,
               "VSH is out of range! Expected min = %d, max = %d, Actual value = %d", 0, kHighest, value);
    return IoStatus::bad_argument;
  }
  supply_voltage_ = value;
  has_supply_voltage_ = true;
  publish(kSupplyVoltageProperty, {&value, 1});
  is_voltage_pending_ = !link_.getLinkStatus();
  return is_voltage_pending_ ? IoStatus::ok : sendVSHValue(value);
}

IoStatus Panel::sendVSHValue(u8 value) {
  const IoStatus status = run_with_unlocked_registers([&] {
    return send(kPanelLongWrite, {kPanelSupplyVoltage, 0x08, 0x21, value});
  });
  if (status != IoStatus::ok)
    AV_LOG_FOR(AVClass::service, kAvError, __func__, "error = 0x%x - link status = %d",
               static_cast<u32>(status), is_enabled());
  return status;
}

IoStatus Panel::setHIFAEnabled(bool enable) {
  ZLK_ASSERT(!enable || is_enabled(), "isLinkEnabled",
             "setHIFAEnabled HIFA enable command require display to be turned ON");
  return run_with_unlocked_registers([&] { return send(kPanelHifa, enable ? 0x08 : 0x01); });
}

// Self-refresh: the panel keeps displaying its picture while the link is off.

IoStatus Panel::enterPSR() {
  if (!supportsPSR()) return IoStatus::unsupported;
  if (is_self_refreshing_) {
    AV_LOG_FOR(AVClass::service, kAvWarning, __func__, "Duplicate request to enter PSR mode");
    return IoStatus::ok;
  }
  ZLK_ASSERT(is_enabled(), "isLinkEnabled", "handleEnterPSR: PSR entry requires link to be ON");
  ignore(write_brightness());
  if (const IoStatus status = link_.enableHighSpeedMode(false); status != IoStatus::ok) return status;
  if (settings_.supports_deep_low_power)
    ignore(send(kPanelGenericLongWrite, {kPanelSelfRefresh, 0xE0, 0, 0}));
  enableHostPwrdn(true);
  _ksq_delay_ticks(25);
  const IoStatus status = link_.enableInterface(false);
  is_self_refreshing_ = status == IoStatus::ok;
  return status;
}

IoStatus Panel::exitPSR() {
  if (!supportsPSR()) return IoStatus::unsupported;
  if (!is_self_refreshing_) {
    AV_LOG_FOR(AVClass::service, kAvWarning, __func__, "Duplicate request to exit PSR mode");
    return IoStatus::ok;
  }
  ZLK_ASSERT(!is_enabled(), "!isLinkEnabled", "handleExitPSR: PSR exit requires link to be OFF");
  if (const IoStatus status = link_.enableInterface(true); status != IoStatus::ok) return status;
  _ksq_delay_ticks(1);
  enableHostPwrdn(false);
  pyx_delay(100, 1000);
  if (settings_.supports_deep_low_power) ignore(send(kPanelGenericLongWrite, {kPanelSelfRefresh, 0, 0, 0}));
  IoStatus status = link_.enableHighSpeedMode(true);
  if (status == IoStatus::ok) status = link_.enableVideo(true);
  if (status != IoStatus::ok) return status;
  is_self_refreshing_ = false;
  if (std::exchange(is_voltage_pending_, false)) ignore(sendVSHValue(supply_voltage_));
  ignore(write_brightness());
  return IoStatus::ok;
}

void Panel::enableHostPwrdn(bool enable) {
  if (!settings_.power_down_offset) ZLKPanic("enableHostPwrdn Host_PWRDN not available");
  set_control_bit(*settings_.power_down_offset, enable);
}

void Panel::enableMIPIMux(bool enable) {
  if (!settings_.multiplexer_offset) ZLKPanic("MIPI_MUX_OFFSET not available");
  set_control_bit(*settings_.multiplexer_offset, enable);
}
