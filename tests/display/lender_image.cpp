// image: dispfw/devices.cpp dispfw/patches.cpp TABLES _zlk_sys_objt _zlk_sys_drv APPLICATION display kit
// The display image with an additional endpoint, "lender-ep". For this endpoint, the image lends its own memory to the
// host instead of using the host's.
//
// The endpoint has two sessions. The service Lender forwards each command of the host as a command to the host, and
// returns the host's answer. If the host disconnects before it answers, Lender answers the host's own command when the
// host has connected again. The service Guest is started when the host has connected to Lender. It sends a report when
// the host connects to it, and ends at the first command. It then still tries to send two reports.
#include "kit/endpoints/client.h"
#include "kit/endpoints/endpoint.h"
#include "kit/services/driver.h"

constexpr u32 kLender = 43;
constinit const KSQ_endpoint_record KSQ_platform_mbi_config[] = {
    {KSQ_EP_MANAGEMENT, 8, 1, "management-ep"},
    {KSQ_EP_CRASHLOG, 8, 1, "crashlog-ep"},
    {KSQ_EP_SYSLOG, 129, 1, "syslog-ep"},
    {KSQ_EP_REPORT, 8, 1, "report-ep"},
    {32, 8, 1, "system-ep"},
    {kLender, 8, 1, "lender-ep"},
    {},
};

namespace {
class Guest : public ZLKEndpointInterfaceClientBase {
  void handleNotification(ZLKEndpointInterface& session, SessionEvent event) override {
    ZLKEndpointInterfaceClientBase::handleNotification(session, event);
    if (event == SessionEvent::connected) ignore(session.sendReport(kHeard, {}));
  }
  void handleCommand(ZLKEndpointInterface&, const ZLKCommand& command, Bytes) override {
    command.reply(IoStatus::ok);
    terminate();
  }
  void willTerminate(ZLKService* provider) override {
    const auto ended = session();
    ZLKEndpointInterfaceClientBase::willTerminate(provider);
    for (int i = 0; i < 2; ++i) ignore(ended->sendReport(kHeard, {}));
  }

  static constexpr u16 kHeard = 401;
};

class Lender : public ZLKEndpointInterfaceClientBase {
 public:
  constexpr Lender() = default;

  void handleNotification(ZLKEndpointInterface& session, SessionEvent event) override {
    ZLKEndpointInterfaceClientBase::handleNotification(session, event);
    if (event != SessionEvent::connected) return;
    if (waiting_) answer(IoStatus::aborted, {});
    if (!children()->getCount()) attachAndStart(*this, make<Guest>());
  }
  void handleCommand(ZLKEndpointInterface& session, const ZLKCommand& command, Bytes payload) override {
    constexpr u16 kForward = 400;
    if (command.type != kForward)
      return ZLKEndpointInterfaceClientBase::handleCommand(session, command, payload);
    waiting_ = new ZLKCommand(command);
    constexpr u32 kLong = ZLKEndpointInterface::kDataOutOfLine | ZLKEndpointInterface::kResponseOutOfLine;
    const IoStatus status = session.sendCommand(7, command.type, payload, 1000, kLong);
    if (status != IoStatus::ok) answer(status, {});
  }
  void handleResponse(ZLKEndpointInterface&, u64 id, IoStatus status, Bytes data) override {
    if (id == 7) answer(status, data);
  }

 private:
  void answer(IoStatus status, Bytes data) {
    waiting_->reply(status, data);
    delete std::exchange(waiting_, nullptr);
  }
  ZLKCommand* waiting_ = nullptr;
};

constinit ZLKMailboxLocalSharedMemoryEndpoint endpoint(kLender);
constinit Lender lender;
constexpr Property kProperties[] = {{"endpoint", 100}};
}  // namespace

TABLE_RECORD(_zlk_sys_drv)
ZLKDriverRecord lender_drivers[] = {
    make_static_driver(endpoint, ServiceId{100}, "lender-ep", ServiceId::host_route),
    make_static_driver(lender, ServiceId{101}, "lender-zorc", ServiceId::system, kProperties),
};
