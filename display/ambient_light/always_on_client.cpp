#include "display/ambient_light/always_on_client.h"

#include "display/ambient_light/answers.h"
#include "display/ambient_light/root_service.h"
#include "display/brightness/log.h"
#include "kit/services/driver.h"

namespace {
constexpr const char* kLightSensor = "alsxtalk";
}

u32 LTQBEVServiceEPClient::_driver_match(ZLKService& service, const ZLKDriverRecord&) {
  return _ZLKDynamicCast<ZLKEndpointInterface>(&service) && service.name()->isEqualToCString(kLightSensor);
}

Ref<ZLKService> LTQBEVServiceEPClient::_driver_start(ZLKService& provider, const ZLKDriverRecord&) {
  ltq_log(kLtqCalls, "%s for [%s:%p]", __func__, provider.class_name(), static_cast<void*>(&provider));
  return attachAndStart(provider, make<LTQBEVServiceEPClient>());
}

bool LTQBEVServiceEPClient::start(ZLKService* provider) {
  ZLKEndpointInterfaceClientBase::start(provider);
  if (auto* const interface = _ZLKDynamicCast<ZLKEndpointInterface>(provider))
    interface->open(*this, nullptr);
  root_watch_ = addNotification(ZLKServiceNotification::registered, [this](ZLKService& service) {
    auto* const root = _ZLKDynamicCast<LTQRootService>(&service);
    if (!root) return;
    root_ = root;
    root->set_always_on_client(this);
    root->send_curves_to_always_on_processor();
  });
  registerService();
  return true;
}

void LTQBEVServiceEPClient::willTerminate(ZLKService* provider) {
  root_watch_->remove();
  if (root_) root_->remove_always_on_client(*this);
  ZLKEndpointInterfaceClientBase::willTerminate(provider);
}

void LTQBEVServiceEPClient::set_interface(Ref<ZLKEndpointInterface> interface) {
  const LockGuard lock(lock_);
  std::swap(interface_, interface);
}

void LTQBEVServiceEPClient::handleNotification(ZLKEndpointInterface& session, SessionEvent event) {
  if (event == SessionEvent::connected) {
    set_interface(&session);
    zlk_log(kLogErrors, "Connected bevInterface: %p", static_cast<void*>(&session));
    if (root_) root_->send_curves_to_always_on_processor();
  }
  if (event == SessionEvent::will_disconnect) {
    set_interface(nullptr);
    zlk_log(kLogErrors, "Disconnected bevInterface: %p", static_cast<void*>(&session));
  }
  ZLKEndpointInterfaceClientBase::handleNotification(session, event);
}

void LTQBEVServiceEPClient::sendCommand(LTQ::CommandType command, Bytes payload) {
  Ref<ZLKEndpointInterface> interface;
  {
    const LockGuard lock(lock_);
    interface = interface_;
  }
  if (!interface) return;
  ltq_log(kLtqCalls, "%s: enqueueing command 0x%x", __func__, command);
  ignore(interface->sendCommand(0, static_cast<u16>(command), payload));
}

void LTQBEVServiceEPClient::handleCommand(ZLKEndpointInterface&, const ZLKCommand& command, Bytes payload) {
  if (command.type == LTQ::kLTQCommandPing) {
    answer_ping(*this, command, payload);
    return;
  }
  if (!is_brightness_command(command.type)) {
    report_unknown_command(command.type);
    command.discard();
    return;
  }
  if (!root_) {
    zlk_log(kLogErrors, "Unable to get provider. Ignoring command");
    command.discard();
    return;
  }
  execute_command(*root_, command, payload);
}

// Handles a light sample on another queue, so that the endpoint's thread does not wait.
void LTQBEVServiceEPClient::handleReport(ZLKEndpointInterface& session, u32 type, u64, Bytes payload) {
  ltq_log(kLtqEvents, "Packet received from BEV: 0x%x, interface: %p", type, static_cast<void*>(&session));
  getGlobalQueue().enqueue([held = Ref<LTQBEVServiceEPClient>(this), copy = copy_bytes(payload)] {
    if (copy.size() == sizeof(LTQ::LightSample)) {
      if (!held->root_) {
        zlk_log(kLogErrors, "Not connected to LTQRootService. Discarding ALS sample");
        return;
      }
      held->root_->handleCommand(LTQ::kLTQCommandBEVALSSample, copy);
      return;
    }
    zlk_log(kLogErrors, "Unable to parse ALS Sample. Expecting sizeof(uint16_t)*3 bytes. Dumping bytes");
    if (copy.empty()) {
      zlk_log(kLogErrors, "NO DATA");
      return;
    }
    ZLKHexDump(copy.data(), copy.size(), "handleReport_block_invoke");
  });
}

void LTQBEVServiceEPClient::handleResponse(ZLKEndpointInterface&, u64, IoStatus status, Bytes data) {
  ltq_log(kLtqCalls, "%s: result:%#x sz:%zx", __func__, static_cast<u32>(status), data.size());
}

TABLE_RECORD(_zlk_sys_drv)
ZLKDriverRecord ltq_always_on_driver = {ServiceId::ltq_always_on_client, "default",
                                        LTQBEVServiceEPClient::_driver_match,
                                        LTQBEVServiceEPClient::_driver_start};
