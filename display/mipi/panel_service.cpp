#include "display/mipi/panel_service.h"

#include <algorithm>
#include <cstdlib>

#include "display/expert/platform_expert.h"
#include "display/platform/devices.h"
#include "kernel/assert.h"
#include "kit/log.h"
#include "kit/services/driver.h"

bool VelkoPYXMIPIPanel::handleStart(ZLKService* provider) {
  auto* const device = _ZLKDynamicCast<PYXMIPIDevice>(provider);
  PYXExpert* const expert = PYXExpert::instance();
  if (!device || !expert) return false;
  // The host can create the device while the panel has no power. In this case, VelkoPYXMIPIPowerController::switch_on()
  // creates it again, and this service starts then.
  if (device->getPowerController().supplies().are_all_off()) return false;
  setPropertyByName("name", ZLKString::withCStringNoCopy("pyxav-service"));
  constexpr u64 kStack = 4096;
  command_thread_ = ZLKWorkloop::create("async-mipi-cmd", kStack);
  commands_ = make<ZLKAsyncEventSource>();
  ignore(command_thread_->addEventSource(commands_));

  auto settings = read_panel_settings(*this, device->getDisplayTiming(PanelLink::kNormal),
                                      power_control_window.rdi_mapped ? power_control_window.size : 0);
  if (!settings) return false;
  panel_.emplace(device->link(), device->getPowerController().supplies(), *expert, expert->timing_tag(),
                 std::move(*settings));
  if (!createMIPISACAggressorTables()) return false;
  publish_panel_delays();
  return expert->panel() != PYXExpert::PanelPresence::unknown || wake_panel_early();
}

void VelkoPYXMIPIPanel::publish_panel_delays() {
  const auto& delays = panel_->settings().delays;
  setNumberProperty("sleepout-displayon-delay-ms", delays.sleep_out_to_display_on);
  setNumberProperty("displayon-brightness-delay-ms", delays.display_on_to_backlight);
  setNumberProperty("displayoff-sleepin-delay-ms", delays.display_off_to_sleep_in);
  setNumberProperty("sleepin-resetb-delay-ms", delays.sleep_in_to_reset);
}

// Returns false if the supplies could not be switched on. In this case it is unknown whether there is a panel.
bool VelkoPYXMIPIPanel::wake_panel_early() {
  constexpr u32 kEarly = 1;
  const auto run = [&](const char* step, IoStatus (VelkoPYXMIPIPanel::*command)(LinkRecord*, u32, u32)) {
    const IoStatus status = (this->*command)(nullptr, kAvUpstream, kEarly);
    if (status != IoStatus::ok)
      AV_LOG(kAvError, "preconfigureLink", "cold boot %s() failed, ret = 0x%x", step,
             static_cast<u32>(status));
    return status == IoStatus::ok;
  };
  const bool is_awake =
      run("prepareLink", &VelkoPYXMIPIPanel::prepareLink) && run("startLink", &VelkoPYXMIPIPanel::startLink);
  if (!is_awake && mipi_device().getPowerController().supplies().last_error() != IoStatus::ok) return false;
  panel_->set_woken_early(is_awake);
  PYXExpert::instance()->set_headless(!is_awake);
  return true;
}

void VelkoPYXMIPIPanel::stop(ZLKService* provider) {
  if (commands_) command_thread_->removeEventSource(*commands_, *getWorkloop());
  if (rate_changes_) rate_changes_->disable();
  PYXAVService::stop(provider);
}

// --- The panel's link ------------------------------------------------------------------------------------------------

bool VelkoPYXMIPIPanel::requests_low_power(const LinkRecord* link) const {
  if (!link || !mipi_device().supportsLPM()) return false;
  return link->video.timing.axes[1].rate == mipi_device().getDisplayTiming(PanelLink::kLowPower).refresh_rate
                                                << 16;
}

IoStatus VelkoPYXMIPIPanel::prepareLink(LinkRecord* link, u32, u32 options) {
  return mipi_device().link().run_change([&] {
    constexpr u32 kKeepsMode = 1;
    if (options & kKeepsMode || !mipi_device().supportsLPM()) return IoStatus::ok;
    const PanelLink::Mode wanted = requests_low_power(link) ? PanelLink::kLowPower : PanelLink::kNormal;
    if (wanted == mipi_device().link().mode()) return IoStatus::ok;
    if (panel_->was_woken_early()) ignore(stop_link_gated());
    const IoStatus status = mipi_device().link().enableLPM(wanted == PanelLink::kLowPower);
    if (status != IoStatus::ok)
      KSQ_abort("Set LPM %sable failed ret = %x.", wanted ? "En" : "Dis", static_cast<u32>(status));
    return IoStatus::ok;
  });
}

IoStatus VelkoPYXMIPIPanel::startLink(LinkRecord* link, u32, u32) {
  const IoStatus status = mipi_device().link().run_change([&] { return start_link_gated(link); });
  if (status == IoStatus::ok) PYXExpert::instance()->send_to_all(kChildren, kPYXMessageTypePanel, 0);
  return status;
}

IoStatus VelkoPYXMIPIPanel::start_link_gated(const LinkRecord* link) {
  // The panel is losing its power. IoStatus::no_device would mean that there is no panel, and the framebuffer would
  // show no more frames.
  if (device().is_terminating()) return IoStatus::offline;
  if (panel_->was_woken_early()) {
    panel_->set_woken_early(false);
    restore_selected_rate();
    return IoStatus::ok;  // the link rate that the host has selected is applied later, by another thread
  }
  if (PYXExpert::instance()->panel() == PYXExpert::PanelPresence::absent) return IoStatus::no_device;
  if (isLinkEnabled(kAvVideo, kAvUpstream)) {
    AV_LOG(kAvWarning, "startLinkGated", "redundant startLink call");
    return IoStatus::ok;
  }
  if (panel_->is_self_refreshing()) return exit_self_refresh_gated();
  mode_ = requests_low_power(link) ? PanelLink::kLowPower : PanelLink::kNormal;
  IoStatus status = set_rate_table();
  if (status == IoStatus::ok) status = panel_->handleStartLink();
  if (status == IoStatus::ok) {
    restore_selected_rate();
    return status;
  }
  AV_LOG(kAvError, "startLinkGated", "error=0x%x", static_cast<u32>(status));
  ignore(stop_link_gated());
  return status;
}

IoStatus VelkoPYXMIPIPanel::stopLink(LinkRecord*, u32, u32) {
  return mipi_device().link().run_change([this] { return stop_link_gated(); });
}

IoStatus VelkoPYXMIPIPanel::stop_link_gated() {
  if (!mipi_device().link().getLinkStatus() && !panel_->is_self_refreshing()) {
    AV_LOG(kAvWarning, "stopLinkGated", "Redundant stopLink() call");
    return IoStatus::ok;
  }
  setAgileLinkRateTable(nullptr);
  panel_->handleStopLink();
  panel_->set_woken_early(false);
  return IoStatus::ok;
}

bool VelkoPYXMIPIPanel::isLinkEnabled(u32 kind, u32 direction) const {
  return kind == kAvVideo && direction == kAvUpstream && panel_->is_enabled();
}

IoStatus VelkoPYXMIPIPanel::getLinkData(u32 kind, LinkRecord& link, u32 direction) {
  if (kind != kAvVideo || direction != kAvUpstream) return IoStatus::unsupported;
  link.video.mode = kAvSlave;
  return IoStatus::ok;
}

u32 VelkoPYXMIPIPanel::getVideoModeIndex() const {
  return getWorkloop()->runAction([this] { return u32{mode_}; });
}

// --- Settings of the panel -------------------------------------------------------------------------------------------

// The host can stop the link at any time, except while this thread is in the gate. So the state of the link is checked
// in the gate.
template <typename Action>
IoStatus VelkoPYXMIPIPanel::run_if_link_enabled(Action action) {
  return getWorkloop()->runAction([&] { return panel_->is_enabled() ? action() : IoStatus::offline; });
}

IoStatus VelkoPYXMIPIPanel::enterPSR() {
  return mipi_device().link().run_change([this] {
    const bool needs_link = supportsPSR() && !panel_->is_self_refreshing();
    return needs_link && !panel_->is_enabled() ? IoStatus::offline : panel_->enterPSR();
  });
}
IoStatus VelkoPYXMIPIPanel::exitPSR() {
  return mipi_device().link().run_change([this] { return exit_self_refresh_gated(); });
}
IoStatus VelkoPYXMIPIPanel::exit_self_refresh_gated() {
  const bool was_refreshing = panel_->is_self_refreshing();
  const IoStatus status = panel_->exitPSR();
  if (was_refreshing && status == IoStatus::ok) restore_selected_rate();
  return status;
}
IoStatus VelkoPYXMIPIPanel::setHIFAEnabled(bool enable) {
  return run_if_link_enabled([&] { return panel_->setHIFAEnabled(enable); });
}
IoStatus VelkoPYXMIPIPanel::enableSWMPR(bool enable) {
  return run_if_link_enabled([&] { return mipi_device().link().enableSWMPR(enable); });
}
IoStatus VelkoPYXMIPIPanel::enableBrightnessControl(bool enable) {
  return getWorkloop()->runAction([&] { return panel_->enableBrightnessControl(enable); });
}
// If the panel has lost its power since the call, another service may have started it again. It has no picture yet, so
// an earlier level must not light it.
IoStatus VelkoPYXMIPIPanel::setBrightnessLevel(u32 level) {
  panel_->set_next_brightness(level);
  return commands_->enqueue([this] {
    getWorkloop()->runAction([this] {
      if (!device().is_terminating()) ignore(panel_->write_brightness());
    });
  });
}
IoStatus VelkoPYXMIPIPanel::setVSHValue(u32 value) {
  return panel_->setVSHValue(static_cast<u8>(std::min(value, 0xFFu)));
}
IoStatus VelkoPYXMIPIPanel::sramUpdate(const void* window) {
  return window ? panel_->sramUpdate(*static_cast<const PanelWindow*>(window)) : IoStatus::bad_argument;
}

IoStatus VelkoPYXMIPIPanel::setScreenVirtualTemperature(u32 temperature) {
  constexpr s32 kDegree = 1 << 16, kMax = 127;
  s32 wanted = static_cast<s32>(temperature);
  if (wanted != kNoTemperature && std::abs(wanted / kDegree) > kMax)
    wanted = (wanted < 0 ? -kMax : kMax) * kDegree;
  if (std::abs(s64{wanted} - temperature_) < kDegree) return IoStatus::ok;
  temperature_ = wanted;
  if (!mipi_device().getLinkStatus(kAvVideo)) return IoStatus::ok;
  return commands_->enqueue([this, wanted] { ignore(sendTemperature(wanted)); });
}

namespace {
u32 match_mipi_device(ZLKService& service, const ZLKDriverRecord&) {
  const auto* const device = _ZLKDynamicCast<PYXMIPIDevice>(&service);
  constexpr u32 kKnown = 100, kOther = 1;
  if (!device) return 0;
  return device->getDisplayID() == 1 ? kKnown : kOther;
}
Ref<ZLKService> start(ZLKService& provider, const ZLKDriverRecord&) {
  return ZLKService::attachAndStart(provider, make<VelkoPYXMIPITorvin>());
}
}  // namespace

TABLE_RECORD(_zlk_sys_drv)
ZLKDriverRecord panel_driver = {.id = ServiceId::panel,
                                .category = "panel",
                                .match = match_mipi_device,
                                .start = start,
                                .category_number = 0xC0FFEE};
