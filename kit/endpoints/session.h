// A session between a service and the other end of an endpoint, usually the host: who is there learns its name, then
// both send reports, which need no answer, and commands, each of which is answered once.
#pragma once
#include "common/bytes.h"
#include "common/link/packet.h"
#include "kit/endpoints/out_of_line.h"
#include "kit/services/service.h"

class ZLKEndpointInterface;
class ZLKEndpointImplBase;

using Bytes = std::span<const std::byte>;

// What a session tells its client: `opened` and `closed` on the workloop, the others on the queue "q" or on the thread
// that opens or closes the session.
enum class SessionEvent : u32 {
  set_up = 0,
  connected = 1,
  will_disconnect = 2,
  did_disconnect = 3,
  terminated = 4,
  opened = 7,  // by a client at the other end
  closed = 8,
  has_room = 9,  // after a report found none
};

// A command of the other end. It may be copied and answered later, from any thread, but once.
class ZLKCommand {
 public:
  ZLKCommand(ZLKEndpointInterface& session, const Packet& packet, Ref<OutOfLineBuffers> buffers = nullptr);

  // An answer that does not fit into what the sender expects is for the sender to judge. Whether the other end can take
  // it now does not matter: it gets it when it reads again.
  void reply(IoStatus status, Bytes data = {}) const;

  bool has_buffer() const { return buffers_ && buffers_->has_output(); }  // of the sender's, for the answer

  const u16 type;
  const u32 response_size;  // that the sender expects at most; 0: it does not say

 private:
  Ref<ZLKEndpointInterface> session_;
  Ref<OutOfLineBuffers> buffers_;  // in the sender's memory
  const u32 life_;                 // of the endpoint, in which it came
  const u16 sequence_;
};

// Whoever serves a session, see client.h for the usual one.
class ZLKEndpointInterfaceClient : public ZLKService {
  KIT_CLASS(ZLKEndpointInterfaceClient, ZLKService);

 public:
  virtual void handleNotification(ZLKEndpointInterface& session, SessionEvent event) = 0;
  virtual void handleCommand(ZLKEndpointInterface& session, const ZLKCommand& command, Bytes payload) = 0;
  virtual void handleReport(ZLKEndpointInterface& session, u32 type, u64 time, Bytes payload) = 0;
  // To a command that this client has sent under that number.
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

  // The other end learns of the session by its client's provider's name.
  using ZLKService::open;
  bool open(ZLKEndpointInterfaceClient& client, const ZLKDictionary* properties);
  void close(ZLKService& client) override;

  // From any thread. IoStatus::overrun: there is no room now, and has_room follows.
  IoStatus sendReport(u16 type, std::initializer_list<Bytes> payload);
  // Long ones go through memory, on endpoints that the image provides with it.
  enum CommandOption : u32 { kDataOutOfLine = 1, kResponseOutOfLine = 2 };
  IoStatus sendCommand(u64 id, u16 type, Bytes payload, u32 response_size = 0, u32 options = 0);

  u32 id() const { return id_; }
  bool is_remote() const { return is_remote_; }  // the other end has published it

  // For the endpoint.
  void handleReport(const Packet& packet);
  void handleCommand(const ZLKCommand& command, Bytes payload, IoStatus status = IoStatus::ok);
  void handleResponse(const Packet& packet);
  void handleEndpointEvent(SessionEvent event);

 private:
  friend class ZLKCommand;
  struct Pending {
    u16 sequence;
    u64 id;
    Ref<LentBuffer> data, response;  // out of line
  };
  struct Statistics {
    u32 commands_in = 0, responses_out = 0, commands_out = 0, responses_in = 0, reports_in = 0,
        reports_out = 0;
    u32 failed_reports = 0, failed_commands = 0;
  };

  void lend_memory(const ZLKCommand& command, Bytes payload);
  IoStatus publish(const ZLKDictionary* properties);
  void withdraw();
  IoStatus report(const char* what, IoStatus status) const;  // to the log, if it is a failure
  IoStatus send_report(u16 type, std::initializer_list<Bytes> payload);
  void sendResponse(u32 life, const Packet& packet, std::initializer_list<Bytes> data);
  bool has_unanswered() const { return statistics_.responses_out != statistics_.commands_in; }
  bool write_debug_state(ZLKSerialize& output) const;
  Ref<ZLKEndpointInterfaceClient> client() const;

  ZLKEndpointImplBase* endpoint_ = nullptr;
  u32 id_ = 0;
  bool is_remote_ = false;

  mutable _ksq_lock lock_;  // guards what follows
  Ref<ZLKEndpointInterfaceClient> client_;
  Phase phase_ = setup;
  bool is_published_ = false, waits_for_answers_ = false;
  u16 sequence_ = 0;
  u32 starts_ = 0;
  std::vector<Pending> pending_;
  Statistics statistics_;
};

// The sessions that endpoints make. The host knows them under this name.
class ZLKMailboxSharedMemoryEndpointInterface final : public ZLKEndpointInterface {
  KIT_CLASS(ZLKMailboxSharedMemoryEndpointInterface, ZLKEndpointInterface);
};
