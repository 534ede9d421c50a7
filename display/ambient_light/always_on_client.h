// Client of "alsxtalk", a service of the always-on processor that measures the ambient light. The client passes the
// samples on to the root service. To "alsxtalk", it sends the light that the display itself adds.
#pragma once
#include "display/ambient_light/commands.h"
#include "kit/endpoints/client.h"

struct ZLKDriverRecord;
class LTQRootService;

class LTQBEVServiceEPClient : public ZLKEndpointInterfaceClientBase {
  KIT_CLASS(LTQBEVServiceEPClient, ZLKEndpointInterfaceClientBase);

 public:
  static u32 _driver_match(ZLKService& service, const ZLKDriverRecord& record);
  static Ref<ZLKService> _driver_start(ZLKService& provider, const ZLKDriverRecord& record);

  bool start(ZLKService* provider) override;
  void willTerminate(ZLKService* provider) override;
  void sendCommand(LTQ::CommandType command, Bytes payload);  // does nothing while there is no connection

  void handleNotification(ZLKEndpointInterface& session, SessionEvent event) override;
  void handleCommand(ZLKEndpointInterface& session, const ZLKCommand& command, Bytes payload) override;
  void handleReport(ZLKEndpointInterface& session, u32 type, u64 time, Bytes payload) override;
  void handleResponse(ZLKEndpointInterface& session, u64 id, IoStatus status, Bytes data) override;

 private:
  void set_interface(Ref<ZLKEndpointInterface> interface);

  _ksq_lock lock_;
  Ref<ZLKEndpointInterface> interface_;  // null while there is no connection; protected by `lock_`
  Ref<ZLKServiceNotification> root_watch_;
  LTQRootService* root_ = nullptr;  // needs no reference, because the root service is never terminated
};
