// Connects a service of a link with the host. Commands wait in a queue and are executed one after the other in the
// service's gate, on a separate thread. Each command is an entry in a table of the class:
//
//   constexpr AVCommand kCommands[] = {
//       {"SetPower", 32, handle_av_command<[](PYXAVController& controller, AVRecord& record) {
//          record.set(0, controller.setPower(record.get<u64>(1) != 0));
//        }>},
//   };
//
// Messages that the service receives from others (messages.h) are sent to the host as reports.
#pragma once
#include <deque>
#include <optional>
#include <vector>

#include "display/av/base/async_event_source.h"
#include "display/av/host/record.h"
#include "kit/endpoints/client.h"

// Identifies the service to the host.
class PYXAVDelegate {
 public:
  virtual u32 getLocation() const = 0;
  virtual u32 getUnit() const { return 0; }

 protected:
  ~PYXAVDelegate() = default;
};

class PYXAVEPClient;

struct AVCommand {
  const char* name = nullptr;
  u32 size = 0;  // bytes of all fields; records with AVRecordHeader::kVariableSize may be longer
  void (*execute)(PYXAVEPClient& client, AVRecord& record) = nullptr;  // null: not supported
};

class PYXAVEPClient : public ZLKEndpointInterfaceClientBase {
  KIT_CLASS(PYXAVEPClient, ZLKEndpointInterfaceClientBase);

 public:
  // Number of commands that clients have in common. The numbers of a client's own commands begin after them.
  static constexpr u32 kCommonCommandCount = 8;

  // Creates a client below its owner, for the host's session called `name`.
  static bool createStaticClient(ZLKService& owner, Ref<PYXAVEPClient> client, const char* name,
                                 const char* endpoint, u32 unit);

  void willTerminate(ZLKService* provider) override;
  void stop(ZLKService* provider) override;
  bool open(ZLKService& client) override;  // opens this service and its owner
  void close(ZLKService& client) override;
  void message(u32 type, u64 argument, ZLKService& sender) override;

  void handleNotification(ZLKEndpointInterface& session, SessionEvent event) override;
  void handleCommand(ZLKEndpointInterface& session, const ZLKCommand& command, Bytes payload) override;
  void handleReport(ZLKEndpointInterface& session, u32 type, u64 time, Bytes payload) override;
  void handleResponse(ZLKEndpointInterface& session, u64 id, IoStatus status, Bytes data) override;

  // Sends a record that the host does not answer.
  IoStatus sendReport(u32 index, std::span<const std::byte> fields);
  // Sends a record to the host and sleeps in the gate until the answer arrives, which is then in `fields`.
  IoStatus sendRecord(u32 index, std::span<std::byte> fields, u16 flags = 0);

  ZLKService& owner() const { return *owner_; }
  PYXAVDelegate& delegate() const { return *delegate_; }

  // Answers a request for an object. Slot 0 contains the size of the host's buffer, slot 1 the status, slot 2 the
  // length and slot 3 the data.
  static void replyWithObject(AVRecord& record, const Ref<ZLKObject>& object);

 protected:
  // Called by subclasses to start, with their owner and their table of commands.
  template <typename Owner>
  bool startClient(ZLKService* provider, std::span<const AVCommand> commands,
                   bool has_common_commands = true) {
    const Ref<Owner> owner = _ZLKDynamicCast<Owner>(provider);
    return owner && startClient(provider, commands, *owner, has_common_commands);
  }

  // Runs the action later in the gate, because the endpoint's thread must not wait for the gate.
  void schedule_in_gate(std::function<void()> action) { ignore(gate_actions_->enqueue(std::move(action))); }

 private:
  bool startClient(ZLKService* provider, std::span<const AVCommand> commands, PYXAVDelegate& delegate,
                   bool has_common_commands);

  struct QueuedRecord {
    std::optional<ZLKCommand> command;  // none: a report
    Ref<ZLKEndpointInterface> session;
    Ref<ZLKMutableData> payload;  // null if memory was exhausted
  };
  struct PendingRequest {
    std::span<std::byte> fields;
    IoStatus status = IoStatus::ok;
    bool is_answered = false;
  };

  void complete_request(const PendingRequest* pending, IoStatus status, std::span<const std::byte> fields);
  void enqueue(QueuedRecord queued);
  std::optional<QueuedRecord> pop_next_record();
  void execute_commands();
  void handle_queued_record(QueuedRecord& queued);
  const AVCommand* verifyCommand(std::span<const std::byte> record) const;
  IoStatus execute(std::span<std::byte> record);
  const AVCommand* find(u32 index) const;
  std::vector<std::byte> make_record(u32 index, u16 flags, std::span<const std::byte> fields) const;

  std::span<const AVCommand> commands_;
  PYXAVDelegate* delegate_ = nullptr;
  bool has_common_commands_ = false;
  Ref<ZLKService> owner_;
  Ref<PYXAVAsyncEventSource> command_event_;
  bool is_connected_ = false;
  // Requests that the host has not answered yet; protected by the gate.
  std::vector<PendingRequest*> pending_requests_;
  Ref<ZLKAsyncEventSource> gate_actions_;

  _ksq_lock queue_lock_;
  // Commands and reports from the host that wait for execution; protected by `queue_lock_`.
  std::deque<QueuedRecord> queue_;
};

template <typename Owner>
void execute_for_owner(void (*action)(Owner&, AVRecord&), const PYXAVEPClient& client, AVRecord& record) {
  action(static_cast<Owner&>(client.owner()), record);
}
template <auto action>
void handle_av_command(PYXAVEPClient& client, AVRecord& record) {
  execute_for_owner(+action, client, record);
}
