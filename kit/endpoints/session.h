// A session between a service and the other side of an endpoint, usually the host. When a session begins, the other
// side receives the session's name. Then both sides send reports, which are not answered, and commands, each of which
// is answered once.
#pragma once
#include "common/bytes.h"
#include "common/link/packet.h"
#include "kit/endpoints/out_of_line.h"
#include "kit/services/service.h"

class ZLKEndpointInterface;
class ZLKEndpointImplBase;

using Bytes = std::span<const std::byte>;

// Events that a session sends to its client. `opened` and `closed` are sent on the workloop of the endpoint, all others
// on the dispatch queue "q" (transport.h). Opening or closing the session can also send `connected`, `will_disconnect`
// and `did_disconnect`, on the thread that does so.
enum class SessionEvent : u32 {
  set_up = 0,
  connected = 1,
  will_disconnect = 2,
  did_disconnect = 3,
  terminated = 4,
  opened = 7,  // a client of the other side has opened the session
  closed = 8,
  space_available = 9,  // there is space again after a report could not be sent
};

// A command of the other side. It can be copied and answered later, from any thread, but only once.
class ZLKCommand {
 public:
  ZLKCommand(ZLKEndpointInterface& session, const Packet& packet, Ref<OutOfLineBuffers> buffers = nullptr);

  // If the sender of the command has provided a buffer, an answer that is longer than the buffer is cut off. Otherwise
  // the answer is sent completely, even if it is longer than `response_size`. If the ring is full, the answer is sent
  // later.
  void reply(IoStatus status, Bytes data = {}) const;
  // Must be called if the command is never answered. Otherwise, its session would wait for the answer when it ends.
  void discard() const;

  // Returns whether the sender has provided a buffer for the answer.
  bool has_buffer() const { return buffers_ && buffers_->has_output(); }

  const u16 type;
  const u32 response_size;  // maximum size that the sender expects; 0: not specified

 private:
  Ref<ZLKEndpointInterface> session_;
  Ref<OutOfLineBuffers> buffers_;  // in memory of the sender
  const u32 connection_;           // identifies the connection on which the command arrived
  const u16 sequence_;
};

// Interface of the services that handle the messages of a session. Most derive from the class in client.h.
class ZLKEndpointInterfaceClient : public ZLKService {
  KIT_CLASS(ZLKEndpointInterfaceClient, ZLKService);

 public:
  virtual void handleNotification(ZLKEndpointInterface& session, SessionEvent event) = 0;
  virtual void handleCommand(ZLKEndpointInterface& session, const ZLKCommand& command, Bytes payload) = 0;
  virtual void handleReport(ZLKEndpointInterface& session, u32 type, u64 time, Bytes payload) = 0;
  // Handles the answer to a command that this client has sent with this identifier.
  virtual void handleResponse(ZLKEndpointInterface& session, u64 id, IoStatus status, Bytes data) = 0;
};

class ZLKEndpointInterface : public ZLKService {
  KIT_CLASS(ZLKEndpointInterface, ZLKService);

 public:
  enum Phase : u32 { setup, connected, disconnecting, disconnected, terminated };

  bool start(ZLKService* provider) override;
  void stop(ZLKService* provider) override;
  void didTerminate(ZLKService* provider, bool* defer) override;
  IoStatus setProperty(Ref<ZLKObject> key, Ref<ZLKObject> value,
                       const ZLKService* requester = nullptr) override;
  bool handleOpen(ZLKService& client) override;
  void handleClose(ZLKService& client) override;

  // The other side receives the name of the client's provider as the name of the session.
  using ZLKService::open;
  bool open(ZLKEndpointInterfaceClient& client, const ZLKDictionary* properties);
  void close(ZLKService& client) override;

  // May be called from any thread. Returns IoStatus::overrun if the ring is full; the client receives `space_available`
  // when there is space again.
  IoStatus sendReport(u16 type, std::initializer_list<Bytes> payload);
  // Options that transfer long data in separate buffers. If the endpoint's memory is not provided by the image,
  // sendCommand() returns IoStatus::unsupported for them.
  enum CommandOption : u32 { kDataOutOfLine = 1, kResponseOutOfLine = 2 };
  IoStatus sendCommand(u64 id, u16 type, Bytes payload, u32 response_size = 0, u32 options = 0);

  u32 id() const { return id_; }
  bool is_remote() const { return is_remote_; }  // whether the other side has published the session

  // These functions are called by the endpoint when it receives a message or an event for this session.
  void handleReport(const Packet& packet);
  void handleCommand(const ZLKCommand& command, Bytes payload, IoStatus status = IoStatus::ok);
  void handleResponse(const Packet& packet);
  void handleEndpointEvent(SessionEvent event);

 private:
  friend class ZLKCommand;
  struct Pending {
    u16 sequence;
    u64 id;
    Ref<SharedAllocation> data, response;  // separate buffers for long data
  };
  struct Statistics {
    u32 commands_in = 0, responses_out = 0, commands_out = 0, responses_in = 0, reports_in = 0,
        reports_out = 0;
    u32 failed_reports = 0, failed_commands = 0;
  };

  void handle_memory_request(const ZLKCommand& command, Bytes payload);
  IoStatus publish(const ZLKDictionary* properties);
  void unpublish_interface();
  IoStatus report(const char* what, IoStatus status) const;  // logs a failure
  IoStatus send_report(u16 type, std::initializer_list<Bytes> payload);
  void sendResponse(u32 connection, const Packet& packet, std::initializer_list<Bytes> data);
  void finish_command();
  bool has_unanswered_commands() const { return statistics_.responses_out != statistics_.commands_in; }
  bool write_debug_state(ZLKSerialize& output) const;
  Ref<ZLKEndpointInterfaceClient> client() const;

  ZLKEndpointImplBase* endpoint_ = nullptr;
  u32 id_ = 0;
  bool is_remote_ = false;

  mutable _ksq_lock lock_;  // protects the members below
  Ref<ZLKEndpointInterfaceClient> client_;
  Phase phase_ = setup;
  bool is_published_ = false, waits_for_answers_ = false;
  u16 sequence_ = 0;
  u32 starts_ = 0;
  std::vector<Pending> pending_;
  Statistics statistics_;
};

// The class of the sessions that endpoints create. Its name is sent to the host.
class ZLKMailboxSharedMemoryEndpointInterface final : public ZLKEndpointInterface {
  KIT_CLASS(ZLKMailboxSharedMemoryEndpointInterface, ZLKEndpointInterface);
};
