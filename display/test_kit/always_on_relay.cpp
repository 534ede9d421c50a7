// Test service that passes commands of the host to the always-on processor, and logs the answers.
#include <algorithm>

#include "kit/endpoints/client.h"
#include "kit/log.h"
#include "kit/services/driver.h"

namespace {
constexpr const char* kSession = "pyx-control";  // name of the session that the always-on processor offers

std::size_t printable_size(Bytes data) {
  constexpr std::size_t kMax = 256;
  return std::min(data.size(), kMax);
}
}  // namespace

class ZLKBEVTest : public ZLKService {
  KIT_CLASS(ZLKBEVTest, ZLKService);

 public:
  constexpr ZLKBEVTest() = default;

  bool start(ZLKService* provider) override {
    ZLKService::start(provider);
    registerService();
    return true;
  }

  // The session with the always-on processor. It is null while there is no connection.
  void set_session(Ref<ZLKEndpointInterface> session) {
    const LockGuard lock(lock_);
    std::swap(session_, session);
  }
  Ref<ZLKEndpointInterface> session() const {
    const LockGuard lock(lock_);
    return session_;
  }

 private:
  mutable _ksq_lock lock_;
  Ref<ZLKEndpointInterface> session_;
};

namespace {
constinit ZLKBEVTest test;
}

class ZLKBEVTestControl : public ZLKEndpointInterfaceClientBase {
  KIT_CLASS(ZLKBEVTestControl, ZLKEndpointInterfaceClientBase);

 public:
  constexpr ZLKBEVTestControl() = default;

  bool start(ZLKService* provider) override {
    ZLKEndpointInterfaceClientBase::start(provider);
    registerService();
    return true;
  }

  void handleCommand(ZLKEndpointInterface&, const ZLKCommand& command, Bytes) override {
    const auto session = test.session();
    zlk_log(kLogInfo, "%s: packetType:%#x _if:%p", "test", command.type, static_cast<void*>(session.get()));
    if (session) ignore(session->sendCommand(0, command.type, {}));
    command.reply(IoStatus::ok);
  }

  void handleResponse(ZLKEndpointInterface&, u64, IoStatus, Bytes data) override {
    ZLKHexDump(data.data(), printable_size(data), "handleResponse");
  }
};

class ZLKBEVTestClient : public ZLKEndpointInterfaceClientBase {
  KIT_CLASS(ZLKBEVTestClient, ZLKEndpointInterfaceClientBase);

 public:
  static u32 _driver_match(ZLKService& service, const ZLKDriverRecord&) {
    if (!_ZLKDynamicCast<ZLKEndpointInterface>(&service)) return 0;
    const auto name = service.name();
    zlk_log(kLogServiceTree, "ZLKBEVTestClient::%s: '%s'/'%s'", __func__, name->getCStringNoCopy(), kSession);
    return name->isEqualToCString(kSession);
  }
  static Ref<ZLKService> _driver_start(ZLKService& provider, const ZLKDriverRecord&) {
    zlk_log(kLogServiceTree, "%s for [%s:%p]", __func__, provider.class_name(),
            static_cast<void*>(&provider));
    return attachAndStart(provider, make<ZLKBEVTestClient>());
  }

  bool start(ZLKService* provider) override {
    ZLKEndpointInterfaceClientBase::start(provider);
    if (auto* const session = _ZLKDynamicCast<ZLKEndpointInterface>(provider)) session->open(*this, nullptr);
    registerService();
    return true;
  }

  void handleNotification(ZLKEndpointInterface& session, SessionEvent event) override {
    constexpr const char* kNames[] = {"kSetup",         "kConnect",   "kWillDisconnect",
                                      "kDidDisconnect", "kTerminate", "kQuiesce"};
    constexpr void* kArgument = nullptr;  // the notification's argument, which is always null
    const u32 type = static_cast<u32>(event);
    void* const from = &session;
    if (type < std::size(kNames))
      zlk_log(kLogInfo, "%s: %p %s (%x) %p", __func__, from, kNames[type], type, kArgument);
    else
      zlk_log(kLogInfo, "%s: %p %x %p", __func__, from, type, kArgument);
    if (event == SessionEvent::connected) test.set_session(&session);
    if (event == SessionEvent::will_disconnect) test.set_session(nullptr);
    // The base class releases a session that has ended.
    ZLKEndpointInterfaceClientBase::handleNotification(session, event);
  }

  void handleCommand(ZLKEndpointInterface&, const ZLKCommand& command, Bytes) override {
    zlk_log(kLogInfo, "packetType=%#x", command.type);
    command.reply(IoStatus::ok);
  }

  void handleReport(ZLKEndpointInterface&, u32 type, u64, Bytes data) override {
    zlk_log(kLogInfo, "%s: packetType:%#x sz:%zx", __func__, type, data.size());
    if (data.empty()) return;
    zlk_log(kLogInfo, "%s: iovec_len:%zx len:%zu", __func__, data.size(), printable_size(data));
    ZLKHexDump(data.data(), printable_size(data), __func__);
  }

  void handleResponse(ZLKEndpointInterface&, u64, IoStatus status, Bytes data) override {
    zlk_log(kLogInfo, "%s: result:%#x sz:%zx", __func__, static_cast<u32>(status), data.size());
    ZLKHexDump(data.data(), printable_size(data), __func__);
  }
};

namespace {
constinit ZLKBEVTestControl control;
constexpr Property kControlProperties[] = {{"endpoint", ServiceId::test_endpoint}};
}  // namespace

TABLE_RECORD(_zlk_sys_drv)
ZLKDriverRecord always_on_test_drivers[] = {
    make_static_driver(test, ServiceId::always_on_test, "bev-test", ServiceId::root),
    make_static_driver(control, ServiceId::always_on_test_control, "bev-test-control-zorc",
                       ServiceId::always_on_test, kControlProperties),
    {ServiceId::always_on_test_client, "default", ZLKBEVTestClient::_driver_match,
     ZLKBEVTestClient::_driver_start},
};
