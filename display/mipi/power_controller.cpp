#include "display/mipi/power_controller.h"

#include "display/expert/platform_expert.h"
#include "display/mipi/controller.h"
#include "kernel/host/crashlog.h"
#include "kit/log.h"
#include "kit/services/data_property.h"

bool VelkoPYXMIPIPowerController::start(ZLKService* provider) {
  controller_ = _ZLKDynamicCast<VelkoPYXSynopsysMIPIDSIController>(provider);
  if (!controller_) return false;
  setPropertyByName("name", ZLKString::withCStringNoCopy("pyxav-power"));
  if (!VelkoPYXAVPowerController::start(provider)) return false;
  prepare_for_panic();
  supplies_.start(
      read_supply_settings(*controller_, PYXExpert::instance()->timing_tag(), controller_->getDisplayID()),
      [this] { return management_controller(); });
  publish();
  registerSMCNotifications();
  return true;
}

void VelkoPYXMIPIPowerController::publish() {
  const auto& settings = supplies_.settings();
  const struct {
    const char* name;
    const std::optional<SmcLineSwitch>& line;
  } lines[] = {{"reset-gpio \t", settings.reset},
               {"refclk-gpio \t", settings.clock},
               {"vdd-power \t\t", settings.vdd},
               {"dvdd-power \t", settings.dvdd},
               {"vci-power \t", settings.vci}};
  for (const auto& [name, line] : lines)
    if (line)
      AV_LOG(kAvInfo, "start", "%s%c%c%c%c %x %x", name, static_cast<char>(line->key >> 24),
             static_cast<char>(line->key >> 16), static_cast<char>(line->key >> 8),
             static_cast<char>(line->key), line->on, line->off);
  AV_LOG(kAvInfo, "start", "_panelVDDToVCIDelayUS %d", settings.delays.vdd_to_vci);
  AV_LOG(kAvInfo, "start", "_powerOnToResetDelayUS %d us", settings.delays.power_to_reset);
  AV_LOG(kAvInfo, "start", "_panelVCIToDVDDDelayUS %d us", settings.delays.vci_to_dvdd);
  if (settings.needs_remote_power) AV_LOG(kAvInfo, "start", "_requiresRemotePower %d", 1);
  setNumberProperty("vdd-vci-delay-us", settings.delays.vdd_to_vci);
  setNumberProperty("vci-dvddoff-delay-us", settings.delays.vci_to_dvdd);
  setNumberProperty("poweron-resetb-delay-us", settings.delays.power_to_reset);
}

IoStatus VelkoPYXMIPIPowerController::panelPowerSequence(bool on) {
  const IoStatus status =
      supplies_.set_panel_power(on, [this](bool on) { return setRemoteDisplayPower(on, 0); });
  if (status == IoStatus::ok) AV_LOG(kAvInfo, __func__, "%s %sable", __func__, on ? "en" : "dis");
  return status;
}

// Both the host and the framebuffer may call this. A second call waits until the first one is complete.
IoStatus VelkoPYXMIPIPowerController::handleSetPower(bool on, u64* earliest_light) {
  return getWorkloop()->runExclusiveAction(is_switching_, [&] { return switch_power(on, earliest_light); });
}

IoStatus VelkoPYXMIPIPowerController::switch_power(bool on, u64* earliest_light) {
  constexpr u32 kNoDisplay = ~0u;
  if (controller_->getDisplayID() == kNoDisplay) return IoStatus::no_device;
  AV_LOG(kAvInfo, "handleSetPower", "%sable", on ? "en" : "dis");
  IoStatus status;
  if (on) {
    if (earliest_light) *earliest_light = 0;
    status = switch_on();
  } else {
    status = controller_->setPower(false);
    ignore(panelPowerSequence(false));
  }
  if (status != IoStatus::ok) AV_LOG(kAvError, "handleSetPower", "ret=%x", static_cast<u32>(status));
  return status;
}

// Does nothing if the panel already has power, because panelPowerSequence() would reset it and make it dark.
IoStatus VelkoPYXMIPIPowerController::switch_on() {
  if (supplies_.are_all_on() && controller_->has_device()) return IoStatus::ok;
  IoStatus status = panelPowerSequence(true);
  // The host may have created the device before the supplies were on. Such a device has no panel service, so it is
  // created again.
  if (supplies_.are_all_on()) ignore(controller_->setPower(false));
  if (status == IoStatus::ok) status = controller_->setPower(true);
  if (status != IoStatus::ok || supplies_.last_error() == IoStatus::ok) return status;
  ignore(controller_->setPower(false));  // the panel did not wake up
  return supplies_.last_error();
}

// Registers a function that stops the link if the image crashes, so that the panel does not keep showing the last
// picture. The panel's usual sequence can't be used, because nothing may wait during a crash.
void VelkoPYXMIPIPowerController::prepare_for_panic() {
  struct GpioRecord {
    u32 key, values[2];
  };
  const auto line = find_record<GpioRecord>(*controller_, "panicb-gpio");
  if (line)
    zlk_log(kLogInfo, "Will register panic handler %s %d %x", "---", line->values[0], line->values[1]);
  if (!line && !is_flag_set(*controller_, "with-panic-handler")) return;
  zlk_log(kLogInfo, "Registering panic handler");
  _ksq_crashlog_set_platform_hook(
      [](void* controller) {
        static_cast<VelkoPYXSynopsysMIPIDSIController*>(controller)->link().stop_lanes();
      },
      controller_);
}
