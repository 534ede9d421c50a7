// The client that serves a session for the host, attached below the service that the host uses. Without further code,
// the host can read and write the properties of the service. Subclasses add commands.
//
// The endpoint and the session are described by these properties of the client or of its providers:
//
//   "endpoint-name"      the name of the endpoint, or
//   "endpoint"           the node of the endpoint
//   "ep-if-properties"   optional: properties of the session, which are sent to the host in addition to its name
//
// Commands and reports are handled on the endpoint's workloop, usually "main". Commands that take long are answered
// later (ZLKCommand).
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

  // If the client itself is the requester, these functions access the properties of its provider.
  Ref<ZLKObject> getProperty(const ZLKObject& key, const ZLKService* requester = nullptr) const override;
  IoStatus setProperty(Ref<ZLKObject> key, Ref<ZLKObject> value,
                       const ZLKService* requester = nullptr) override;

  void handleNotification(ZLKEndpointInterface& session, SessionEvent event) override;
  void handleCommand(ZLKEndpointInterface& session, const ZLKCommand& command, Bytes payload) override;
  void handleReport(ZLKEndpointInterface&, u32, u64, Bytes) override {}
  void handleResponse(ZLKEndpointInterface&, u64, IoStatus, Bytes) override {}

  // Handles a command that is not about properties. `length` is the size of the buffer, and returns the size of the
  // answer.
  virtual IoStatus handleCommandWithResponse(u32 type, Bytes payload, std::byte* response,
                                             std::size_t& length);

 protected:
  // Opens a session as soon as an endpoint with these properties is registered.
  void createInterface(Ref<ZLKDictionary> matching_properties);
  void destroyEndpointInterface(ZLKEndpointInterface& session);
  Ref<ZLKEndpointInterface> session() const;  // null while there is none

 private:
  void open_matching_session(ZLKService& service);
  IoStatus openInterface(ZLKService& endpoint, Ref<ZLKDictionary> properties);
  void handle_service_command(const ZLKCommand& command, Bytes payload);

  Ref<ZLKServiceNotification> endpoints_;
  Ref<ZLKDictionary> matching_properties_;
  mutable _ksq_lock lock_;
  Ref<ZLKEndpointInterface> session_;  // protected by `lock_`
  u32 notifications_ = 0;              // since the last session ended; the first one opens a session
};
