#include "display/mipi/controller.h"

#include <cstdio>

#include "display/av/service/service.h"
#include "display/expert/platform_expert.h"
#include "display/mipi/controller_client.h"
#include "display/mipi/device.h"
#include "display/platform/boot_args.h"
#include "kernel/devices/interrupt_lines.h"
#include "kit/log.h"
#include "kit/services/data_property.h"

using Controller = VelkoPYXSynopsysMIPIDSIController;

// A variant of the panel. Each key of the settings is first looked up with the variant's number ("mipi-config-1"), then
// without it ("mipi-config").
struct Controller::PanelVariant {
  explicit PanelVariant(const Controller& controller) : controller(controller) {
    constexpr u32 kNoDisplay = ~0u;
    if (controller.getDisplayID() == kNoDisplay) return;
    char key[64];
    std::snprintf(key, sizeof key, "%s-%x-lut", PYXExpert::instance()->timing_tag().getCStringNoCopy(),
                  controller.getDisplayID());
    number = find_u32(controller, key, 0);
  }

  template <typename Find>
  auto find(const char* key, Find find) const {
    char own[64];
    std::snprintf(own, sizeof own, "%s-%u", key, number);
    return find(controller, number && find_data(controller, own) ? own : key);
  }
  template <typename Record>
  bool read(const char* key, Record& record) const {
    const auto found = find(key, find_record<Record>);
    if (found) record = *found;
    return found.has_value();
  }

  const Controller& controller;
  u32 number = 0;
};

u32 Controller::getDisplayID() const { return PYXExpert::instance()->display_id(); }

bool Controller::handleStart(ZLKService* provider) {
  nub_ = _ZLKDynamicCast<VelkoPYXSynopsysMIPIDSIRootNub>(provider);
  if (!nub_) return false;
  setPropertyByName("name", ZLKString::withCStringNoCopy("pyxav-controller"));
  constexpr u64 kStack = 4096;
  setWorkloop(ZLKWorkloop::create("pyxav", kStack));
  read_settings();
  start_link();
  ZLK_ASSERT(start_power_controller(), "_powerController");
  return PYXAVEPClient::createStaticClient(*this, make_mipi_controller_client(), "pyxmipi-controller-zorc",
                                           "pyxav-controller-ep", 0);
}

void Controller::read_settings() {
  const PanelVariant variant(*this);
  const bool has_timing = variant.read("display-timing", modes_[0].timing);
  ZLK_ASSERT(has_timing, "_displayTiming[kPYXMIPI_DISPLAY_MODE_NORMAL]");
  const bool has_link = variant.read("mipi-config", modes_[0].link);
  ZLK_ASSERT(has_link, "_mipiConfig[kPYXMIPI_DISPLAY_MODE_NORMAL]");
  has_low_power_ = is_flag_set(*this, "mipi-support-lpm") &&
                   variant.read("display-timing-lpm", modes_[1].timing) &&
                   variant.read("mipi-config-lpm", modes_[1].link);
  phy_ = variant.find("phy-settings", find_records<PhySetting>);
}

void Controller::start_link() {
  PanelLink::Configuration configuration{
      .modes = {{&modes_[0].timing, &modes_[0].link}, {}},
      .phy = phy_,
      .version = nub_->getHardwareVersion(),
      .has_queue = is_flag_set(*this, "mipi-swmpr"),
      .has_partial_updates = boot_arg("partial-display", find_u32(*this, "supports-partial-display", 0)) != 0,
      .panics_on_error = (boot_arg("mipi-panic-on-error", 0) & 0xFF) != 0};
  if (has_low_power_) configuration.modes[1] = {&modes_[1].timing, &modes_[1].link};
  if (configuration.panics_on_error) AV_LOG(kAvInfo, "handleStart", "panicOnError Enabled");
  setNumberProperty("VelkoSynopsysMIPIPLLMaxLockAttempts", 1);
  host_interrupt_ = connect(nub_->getInterruptLine(), &PanelLink::handle_interrupt);
  if (configuration.has_queue)
    queue_interrupt_ = connect(nub_->getSWMPRInterruptLine(), &PanelLink::handle_queue_interrupt);
  link_.start(*getWorkloop(),
              {.host = nub_->getHostDevice(),
               .phy = nub_->getWrapperDevice(),
               .queue = nub_->getSWMPRDevice(),
               .host_address = nub_->getHostPhysicalBase(),
               .owner = this},
              configuration);
}

// The interrupt line stays disabled until the interrupt has been handled.
Ref<ZLKInterruptEventSource> Controller::connect(u32 line, bool (PanelLink::*handle)()) {
  const auto act = [this, line, handle] {
    if ((link_.*handle)()) ignore(KSQ_interrupt_enable(line));
  };
  const auto filter = [line] {
    ignore(KSQ_interrupt_disable(line));
    return true;
  };
  const auto source = make<ZLKInterruptEventSource>(act, filter, line);
  ignore(getWorkloop()->addEventSource(source));
  return source;
}

void Controller::route_link_interrupts(bool on) {
  constexpr u32 kGroup = 5, kMask = 8;
  const IoStatus status = PYXExpert::instance()->setInterruptRoute(kGroup, kMask, on);
  ZLK_ASSERT(!on || status == IoStatus::ok, "setInterruptRoute");
}

void Controller::set_link_interrupts(bool on) {
  for (const auto& source : {host_interrupt_, queue_interrupt_}) {
    if (!source) continue;
    if (on)
      source->enable();
    else
      source->disable();
  }
}

void Controller::set_link_power(bool on) {
  if (!on) ignore(nub_->pmgrResetDevice(0));
  const IoStatus status = nub_->setPowerState(on ? kPowerOn : kPowerOff, 0);
  if (status != IoStatus::ok) AV_LOG(kAvError, __func__, "ret=%x", static_cast<u32>(status));
}

bool Controller::start_power_controller() {
  const auto service = attachAndStart(*this, make<VelkoPYXMIPIPowerController>());
  power_controller_ = _ZLKDynamicCast<VelkoPYXMIPIPowerController>(service);
  return static_cast<bool>(power_controller_);
}

void Controller::stop(ZLKService* provider) {
  ignore(setPower(false));
  for (auto* const source : {&host_interrupt_, &queue_interrupt_})
    if (const auto ended = std::exchange(*source, nullptr)) getWorkloop()->removeEventSource(*ended);
  closeAuxiliaryProviders();
  PYXAVController::stop(provider);
}

void Controller::message(u32 type, u64 argument, ZLKService&) { send_to_all(kChildren, type, argument); }

// Stops the panel's link before the power is removed, because the caller may not have stopped it.
void Controller::stop_display(const ZLKService& device) {
  const auto stop = [](ZLKService& service) {
    if (auto* const display = _ZLKDynamicCast<PYXAVService>(&service))
      ignore(display->stopLink(nullptr, kAvUpstream, 0));
  };
  device.applyToRelations(stop, kChildren);
}

// A second call waits until the first one is complete. Otherwise, the power controller could reset the panel or switch
// its supplies off while the first call still puts the panel to sleep.
IoStatus Controller::setPower(bool on) {
  return getWorkloop()->runExclusiveAction(is_switching_, [&] {
    if (!on) {
      const auto device = std::exchange(device_, nullptr);
      if (!device) return IoStatus::no_mapping;
      auto& leaving = static_cast<PYXMIPIDevice&>(*device);
      leaving.refuse_new_clients();
      stop_display(leaving);
      removeDevice(leaving);
      return IoStatus::ok;
    }
    constexpr std::array kPanelId{std::byte{0x51}, std::byte{0xE8}, std::byte{0x29}, std::byte{0xDC}};
    if (device_) return IoStatus::ok;
    const auto device = make<PYXMIPIDevice>();
    device_ = device;
    if (!addDevice(device)) {
      device_ = nullptr;
      return IoStatus::no_mapping;
    }
    device->setPropertyByName("lcd-panel-id", ZLKData::withBytes(kPanelId));
    return IoStatus::ok;
  });
}

void Controller::setAggressorTable(Ref<VelkoPYXMIPISACAggressorTable> table) {
  getWorkloop()->runAction([&] {
    std::swap(rates_, table);
    link_.allow_clock_changes(static_cast<bool>(rates_));
  });
}

IoStatus Controller::setPLLFreq(u32 row) {
  const IoStatus status = getWorkloop()->runAction([&] {
    if (!rates_) return IoStatus::not_ready;
    if (row >= rates_->getCount()) return IoStatus::bad_argument;
    const auto& pll = rates_->getPLLConfig(row);
    return link_.setPLLFreq(pll.pllN, pll.pllM, pll.pllP);
  });
  if (status != IoStatus::ok)
    AV_LOG(kAvError, "_updateLinkRateGated", "error = 0x%x", static_cast<u32>(status));
  return status;
}
