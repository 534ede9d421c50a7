// The part of the display service that adds and removes the host's interfaces.
#include "display/av/base/tunables.h"
#include "display/av/interface/audio_interface.h"
#include "display/av/interface/video_interface.h"
#include "display/av/service/service.h"
#include "kit/log.h"

Ref<PYXAVInterface> PYXAVService::copyInterface(u32 kind) const {
  return getWorkloop()->runAction([&] { return interfaces_[kind]; });
}

void PYXAVService::wait_for_interface_changes() {
  const auto workloop = getWorkloop();
  while (are_changing_) ignore(workloop->sleep(&are_changing_));
}

// Runs a change of the interfaces in the gate. Other changes wait until this one has ended.
template <typename Change>
IoStatus PYXAVService::run_interface_change(Change change) {
  wait_for_interface_changes();
  are_changing_ = true;
  const IoStatus status = change();
  are_changing_ = false;
  ZLKWorkloop::wakeup(&are_changing_);
  return status;
}

Ref<PYXAVInterface> PYXAVService::createVideoInterface() const {
  Ref<PYXAVInterface> interface;
  if (usesSliceVideoInterface())
    interface = make<PYXAVSliceVideoInterface>();
  else
    interface = make<PYXAVSimpleVideoInterface>();
  zlk_log(
      kLogInfo,
      usesSliceVideoInterface() ? "creating SliceVideoInterface (%p)" : "creating SimpleVideoInterface (%p)",
      static_cast<void*>(interface.get()));
  return interface;
}
Ref<PYXAVInterface> PYXAVService::createAudioInterface() const {
  if (sink_.data.sink_type == kAvVga || sink_.audio_formats.empty()) return nullptr;
  return make<PYXAVAudioInterface>();
}

IoStatus PYXAVService::addInterface(Ref<PYXAVInterface> interface, Ref<ZLKDictionary> properties) {
  if (!interface) return IoStatus::ok;
  return getWorkloop()->runAction([&] {
    Ref<PYXAVInterface>& place = interfaces_[interface->kind()];
    if (const auto older = std::exchange(place, nullptr)) {
      AV_DETAIL(kAvLifecycle, "addInterfaceGated", "Terminating older %s interface",
                PYXAV::element_kind_name(interface->kind()));
      older->end();
      event_log_->logRemoveChild(*older, IoStatus::ok);
    }
    const bool is_started = static_cast<bool>(attachAndStart(*this, interface, std::move(properties)));
    if (is_started) place = interface;
    const IoStatus status = is_started ? IoStatus::ok : IoStatus::error;
    AV_DETAIL(kAvLifecycle, "addInterfaceGated", "result=%d", static_cast<int>(status));
    event_log_->logAddChild(*interface, status);
    return status;
  });
}

// Waits until the clients have closed the interface. A client that does not do this in time keeps the interface, but
// the link is stopped.
void PYXAVService::removeInterface(u32 kind) {
  constexpr u64 kMaxTime = 5'000'000;
  const auto interface = std::exchange(interfaces_[kind], nullptr);
  if (!interface) return;
  interface->end();
  const auto workloop = getWorkloop();
  while (interface->isOpen())
    if (workloop->sleep(static_cast<SharedLinkService*>(interface.get()), kMaxTime) != IoStatus::ok) {
      AV_LOG(kAvError, "removeInterfaceGated", "timeout while waiting for service close");
      break;
    }
  if (!interface->isOpen())
    AV_DETAIL(kAvLifecycle, "removeInterfaceGated", "%s has closed us", interface->class_name());
  for (u32 direction = 0; direction < kAvDirectionCount; ++direction) {
    LinkRecord link{.video = {}};
    if (getLinkData(kind, link, direction) == IoStatus::ok) ignore(completeLink(&link, direction, 0));
  }
  event_log_->logRemoveChild(*interface, IoStatus::ok);
}

void PYXAVService::handleRemoveInterfaces() {
  AV_DETAIL(kAvLifecycle, "handleRemoveInterfaces", "terminating interfaces");
  removeInterface(kAvAudio);
  removeInterface(kAvVideo);
  if (restart_state_ == RestartState::idle)
    transmitterIsIdleDueToUnplug();
  else
    transmitterIsIdle(false);
  sink_.clearElements();
}

void PYXAVService::removeInterfaces() {
  getWorkloop()->runAction([this] {
    if (restart_state_ == RestartState::scheduled || restart_state_ == RestartState::waiting) {
      restart_->cancel();
      restart_state_ = RestartState::idle;
    }
    wait_for_interface_changes();
    if (!interfaces_[kAvVideo] && !interfaces_[kAvAudio]) return;
    ignore(run_interface_change([this] {
      handleRemoveInterfaces();
      return IoStatus::ok;
    }));
  });
}

bool PYXAVService::addInterfaces() {
  removeInterfaces();
  const IoStatus status = getWorkloop()->runAction([this] {
    const IoStatus status = run_interface_change([this] {
      bool is_asleep = false;
      if (device_->getDisplayAsleep(is_asleep) != IoStatus::ok) return IoStatus::error;
      if (is_asleep || interfaces_[kAvVideo] || interfaces_[kAvAudio]) return IoStatus::ok;
      transmitterIsBusy();
      return handleAddInterfaces() ? IoStatus::ok : IoStatus::error;
    });
    updateIdlePowerOff(false);
    return status;
  });
  AV_DETAIL(kAvLifecycle, "addInterfaces", "ret=0x%08x", static_cast<u32>(status));
  return status == IoStatus::ok;
}

IoStatus PYXAVService::handleWakeDisplay() {
  if (interfaces_[kAvVideo] || interfaces_[kAvAudio]) return IoStatus::ok;
  return addInterfaces() ? IoStatus::ok : IoStatus::error;
}
IoStatus PYXAVService::wakeDisplay() {
  return getWorkloop()->runAction([this] {
    const IoStatus status = handleWakeDisplay();
    event_log_->logCommand(status, kAvWakeDisplayCommand);
    return status;
  });
}
IoStatus PYXAVService::sleepDisplay() {
  return getWorkloop()->runAction([this] {
    const IoStatus status = handleSleepDisplay();
    event_log_->logCommand(status, kAvSleepDisplayCommand);
    return status;
  });
}

// Schedules a restart of the interfaces: removes them, keeps the display dark for a while, so that users notice the
// change, and adds them again.
IoStatus PYXAVService::restartInterfaces(RestartReason reason) {
  return getWorkloop()->runAction([&] {
    IoStatus status = IoStatus::ok;
    if (reason == kNoReason) {
      AV_LOG(kAvError, "restartInterfacesGated", "Invalid restartInterfaces reason");
      status = IoStatus::bad_argument;
    } else if (restart_state_ != RestartState::idle) {
      AV_LOG(kAvError, "restartInterfacesGated", "already restarting interfaces (_restartInterfacesState=%d)",
             static_cast<int>(restart_state_));
      status = IoStatus::busy;
    } else {
      restart_state_ = RestartState::scheduled;
      restart_reason_ = reason;
      restart_->signal();
    }
    if (status != IoStatus::ok)
      AV_LOG(kAvError, "restartInterfacesGated", "ret=0x%08x", static_cast<u32>(status));
    event_log_->logCommand(status, kAvRestartInterfaces);
    return status;
  });
}

void PYXAVService::continue_restart() {
  AV_LOG(kAvError, "restartInterfacesOccurred", "_restartInterfacesState=%d",
         static_cast<int>(restart_state_));
  if (restart_state_ == RestartState::scheduled) {
    restart_state_ = RestartState::removing_interfaces;
    removeInterfaces();
    restart_state_ = RestartState::waiting;
    restart_->signalAfter(u64{av_tunables().restart_dark_ms} * 1000);
  } else if (restart_state_ == RestartState::waiting) {
    restart_state_ = RestartState::adding_interfaces;
    addInterfaces();
    restart_state_ = RestartState::idle;
  } else {
    AV_LOG(kAvError, "restartInterfacesOccurred", "unexpected _restartInterfacesState=%d",
           static_cast<int>(restart_state_));
  }
}
