/*
 * Carries power requests in both directions between the host and a display's power controller. The
 * host's command ends in `setPower`, while `setRemoteDisplayPower` sends a request to the host
 * through the client and returns its answer. Such a request waits until session events have set
 * the client's connection flag. Starting the service does not register it;
 * `registerSMCNotifications` does that when its watch reports the management controller.
 */
#include "display/av/power_controller.h"

#include "kit/log.h"
#include "kit/services/data_property.h"

class PYXAVPowerControllerEPClient final : public PYXAVEPClient {
  KIT_CLASS(PYXAVPowerControllerEPClient, PYXAVEPClient);

 public:
  bool start(ZLKService* provider) override;

  // Sends a power request to the host and returns the host's answer. Waits until the host is connected.
  IoStatus sendPowerRequest(u32 first, u32 second) {
    const auto workloop = getWorkloop();
    // The flag is tested again after each wakeup, and there is no time limit: without a host, the
    // caller stays here.
    return workloop->runAction([&] {
      while (!has_host_) ignore(workloop->sleep(&has_host_));
      // Three slots of 16 bytes: slot 0 receives the host's answer, slots 1 and 2 hold the
      // arguments.
      std::byte bytes[48]{};
      AVRecord fields(bytes);
      fields.set(1, first);
      fields.set(2, second);
      const IoStatus status = sendRecord(0, bytes);
      // Slot 0 holds an answer only if the record was sent; otherwise the error of sending is
      // returned.
      return status == IoStatus::ok ? fields.get<IoStatus>(0) : status;
    });
  }

  void handleNotification(ZLKEndpointInterface& session, SessionEvent event) override {
    PYXAVEPClient::handleNotification(session, event);
    if (event == SessionEvent::connected || event == SessionEvent::will_disconnect)
      schedule_in_gate([this, event] {
        // Set before the wakeup, because a woken request tests the flag again. Disconnection
        // clears it, so that later requests wait for the next session.
        has_host_ = event == SessionEvent::connected;
        if (has_host_) ZLKWorkloop::wakeup(&has_host_, true);
      });
  }

 private:
  bool has_host_ = false;  // whether a host is connected; protected by the gate
};

namespace {
constexpr AVCommand kPowerCommands[] = {
    {"SetDevicePower", 32, handle_av_command<[](VelkoPYXAVPowerController& controller, AVRecord& record) {
       record.set(0, controller.setPower(record.get<u32>(1) != 0));
     }>}};
}

bool PYXAVPowerControllerEPClient::start(ZLKService* provider) {
  return startClient<VelkoPYXAVPowerController>(provider, kPowerCommands, false);
}

bool VelkoPYXAVPowerController::start(ZLKService* provider) {
  log_.read(AVClass::controller);
  ZLKService::start(provider);
  client_ = make<PYXAVPowerControllerEPClient>();
  return PYXAVEPClient::createStaticClient(*this, client_, "pyxav-power-zorc", "pyxav-power-ep", 0);
}

void VelkoPYXAVPowerController::registerSMCNotifications() {
  management_controller_.watch([this] {
    // May be null, hence the empty name in the log.
    const auto found = management_controller_.get();
    AV_LOG(kAvInfo, "registerSMCNotifications", "[%s:%p] SMC service found Notification: Publish [%s:%p] ",
           class_name(), static_cast<void*>(this), found ? found->class_name() : "",
           static_cast<void*>(found.get()));
    zlk_log(kLogInfo, "Registering power service");
    registerService();
  });
}

void VelkoPYXAVPowerController::willTerminate(ZLKService* provider) {
  // Ends the watch before the base class terminates, since its callback uses this object.
  management_controller_.end();
  ZLKService::willTerminate(provider);
}

IoStatus VelkoPYXAVPowerController::setRemoteDisplayPower(u32 first, u32 second) {
  // Only the low byte counts: 0x01 skips the host and reports success, 0x100 does not.
  if (const auto ignores = find_u32(*this, "ignore-remote-power-disp-pmic")) {
    zlk_log(kLogInfo, "ignore_remote_display_pmic %x", *ignores & 0xFF);
    if (*ignores & 0xFF) return IoStatus::ok;
  }
  return client_ ? static_cast<PYXAVPowerControllerEPClient&>(*client_).sendPowerRequest(first, second)
                 : IoStatus::ok;
}
