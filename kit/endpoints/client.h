// What serves the host for a service: a session's client, attached below the service. The host reads and writes the
// service's properties without any code of the client's; a subclass adds commands.
//
//   "endpoint"           the node whose endpoint it uses, or
//   "endpoint-name"      its name; both here or at one of the providers
//   "ep-if-properties"   what the host is told of the session besides its name
//
// Commands and reports come on the endpoint's workloop, usually `main`. What takes long is answered later (ZLKCommand).
#pragma once
#include "kit/endpoints/commands.h"
#include "kit/endpoints/session.h"
#include "kit/services/registry.h"

class ZLKEndpointInterfaceClientBase : public ZLKEndpointInterfaceClient {
  KIT_CLASS(ZLKEndpointInterfaceClientBase, ZLKEndpointInterfaceClient);

 public:
  constexpr ZLKEndpointInterfaceClientBase() = default;

  bool start(ZLKService* provider) override;
  void willTerminate(ZLKService* provider) override;

  // Called with the client itself as the requester, these are its provider's.
  Ref<ZLKObject> getProperty(const ZLKObject& key, const ZLKService* requester = nullptr) const override;
  IoStatus setProperty(Ref<ZLKObject> key, Ref<ZLKObject> value,
                       const ZLKService* requester = nullptr) override;

  void handleNotification(ZLKEndpointInterface& session, SessionEvent event) override;
  void handleCommand(ZLKEndpointInterface& session, const ZLKCommand& command, Bytes payload) override;
  void handleReport(ZLKEndpointInterface&, u32, u64, Bytes) override {}
  void handleResponse(ZLKEndpointInterface&, u64, IoStatus, Bytes) override {}

  // A command that is not about properties. `length` is that of the answer, at first the room for it.
  virtual IoStatus handleCommandWithResponse(u32 type, Bytes payload, std::byte* response,
                                             std::size_t& length);

 protected:
  // On the endpoint that has these properties, once it is there.
  void createInterface(Ref<ZLKDictionary> matching_properties);
  void destroyEndpointInterface(ZLKEndpointInterface& session);
  Ref<ZLKEndpointInterface> session() const;  // while there is one

 private:
  void use_endpoint(ZLKService& service);
  IoStatus openInterface(ZLKService& endpoint, Ref<ZLKDictionary> properties);
  void answer_otherwise(const ZLKCommand& command, Bytes payload);

  Ref<ZLKServiceNotification> endpoints_;
  Ref<ZLKDictionary> wanted_;
  mutable _ksq_lock lock_;
  Ref<ZLKEndpointInterface> session_;  // guarded by lock_
  bool has_session_ = false;
};
