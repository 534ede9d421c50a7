/*
 * Connects a service to the host, which sends commands as records and receives reports and
 * requests. Incoming records are copied to a queue under a lock, and an event source later
 * executes them one by one, writing each answer into the record. Requests to the host work the
 * other way: `sendRecord` sleeps in the gate until `complete_request` stores the answer. The list
 * of pending requests is used only in the gate, while the queue has its own lock. Opening the
 * client also opens its owner.
 */
#include "display/av/host/ep_client.h"

#include <algorithm>

#include "common/reader.h"
#include "display/av/base/dictionary.h"
#include "display/av/base/messages.h"
#include "display/av/base/names.h"
#include "display/av/host/common_commands.h"
#include "kit/log.h"

// The properties for the host are nested in a dictionary of their own, to which `startClient`
// later adds the location. Returns false if the client couldn't be attached or started.
bool PYXAVEPClient::createStaticClient(ZLKService& owner, Ref<PYXAVEPClient> client, const char* name,
                                       const char* endpoint, u32 unit) {
  const auto session = ZLKDictionary::create();
  PYXAV::setDictionaryString(session.get(), "ZORCName", name);
  PYXAV::setDictionaryNumber(session.get(), "ZORCUnit", unit);
  PYXAV::setDictionaryString(session.get(), "ZORCProviderClass", owner.class_name());
  const auto properties = ZLKDictionary::create();
  PYXAV::setDictionaryString(properties.get(), "name", name);
  PYXAV::setDictionaryString(properties.get(), "endpoint-name", endpoint);
  properties->setObject("ep-if-properties", session);
  return static_cast<bool>(attachAndStart(owner, std::move(client), properties));
}

// Keeps references to the commands and the delegate, so both must outlive the client. Needs the
// properties that `createStaticClient` has set.
bool PYXAVEPClient::startClient(ZLKService* provider, std::span<const AVCommand> commands,
                                PYXAVDelegate& delegate, bool has_common_commands) {
  owner_ = provider;
  commands_ = commands;
  delegate_ = &delegate;
  has_common_commands_ = has_common_commands;
  const auto session = _ZLKDynamicCast<ZLKDictionary>(getPropertyByName("ep-if-properties"));
  PYXAV::setDictionaryString(session.get(), "ZORCLocation", PYXAV::location_name(delegate.getLocation()));
  // Created before the base class starts, because `enqueue` signals it for each accepted record.
  command_event_ = PYXAVAsyncEventSource::create([this] { execute_commands(); }, *provider, "av-commands");
  if (!command_event_) return false;
  gate_actions_ = make<ZLKAsyncEventSource>();
  ignore(provider->getWorkloop()->addEventSource(gate_actions_));
  return ZLKEndpointInterfaceClientBase::start(provider);
}

void PYXAVEPClient::willTerminate(ZLKService* provider) {
  ZLKEndpointInterfaceClientBase::willTerminate(provider);
  // From now on, `sendReport` and `sendRecord` return `not_ready`.
  is_connected_ = false;
}

// Runs in the gate of the workloop, like the commands. A command can still be active here if it sleeps, because
// sleeping releases the gate; `disable` waits until this command has ended. Commands that are still queued are answered
// without being executed.
void PYXAVEPClient::stop(ZLKService* provider) {
  command_event_->disable();
  getWorkloop()->removeEventSource(*gate_actions_);
  std::deque<QueuedRecord> remaining;
  {
    const LockGuard lock(queue_lock_);
    // Takes the whole queue at once, so that the replies are sent without holding the lock.
    // Reports have no command and get no reply.
    remaining.swap(queue_);
  }
  for (const QueuedRecord& queued : remaining)
    if (queued.command) queued.command->reply(IoStatus::offline, queued.payload->bytes());
  ZLKEndpointInterfaceClientBase::stop(provider);
}

bool PYXAVEPClient::open(ZLKService& client) {
  if (!ZLKEndpointInterfaceClientBase::open(client)) return false;
  if (owner_->open(client)) return true;
  // Undoes the first step, so that the client is never open without its owner.
  ZLKEndpointInterfaceClientBase::close(client);
  return false;
}
// Also closes the owner. If the owner was terminated while clients had it open, it ends when the last of them closes
// it, together with all its child services that are not open.
void PYXAVEPClient::close(ZLKService& client) {
  if (!isOpen(&client)) return;
  ZLKEndpointInterfaceClientBase::close(client);
  owner_->close(client);
}

// Forwards messages about the link to the host as a report with the type in field 1 and the
// argument in field 2. Other messages go to the base class.
void PYXAVEPClient::message(u32 type, u64 argument, ZLKService& sender) {
  if (!is_av_message(type)) {
    ZLKEndpointInterfaceClientBase::message(type, argument, sender);
    return;
  }
  constexpr u32 kMessageReport = 0;
  std::byte bytes[48]{};
  AVRecord fields(bytes);
  fields.set(1, type);
  fields.set(2, argument);
  // `sendReport` checks this too, but here it avoids a log entry for each message while no host is
  // connected.
  if (!is_connected_) return;
  if (const IoStatus status = sendReport(kMessageReport, bytes); status != IoStatus::ok)
    zlk_log(kLogInfo, "Failed to enqueue report, type=0x%08x, ret=0x%08x", type, static_cast<u32>(status));
}

void PYXAVEPClient::handleNotification(ZLKEndpointInterface& session, SessionEvent event) {
  if (event == SessionEvent::connected) is_connected_ = true;
  // The host may only be pausing, so its session stays open.
  if (event == SessionEvent::will_disconnect) is_connected_ = false;
  if (event == SessionEvent::did_disconnect)
    schedule_in_gate([this] {
      // Iterates over a copy, because `complete_request` removes entries from the list.
      for (const PendingRequest* const request : std::vector(pending_requests_))
        complete_request(request, IoStatus::offline, {});
      close(*this);  // the disconnected host can't close it any more
    });
  ZLKEndpointInterfaceClientBase::handleNotification(session, event);
}

void PYXAVEPClient::handleCommand(ZLKEndpointInterface& session, const ZLKCommand& command, Bytes payload) {
  // The payload is copied, because the command is executed later, when `payload` may no longer be
  // valid.
  enqueue({command, &session, ZLKMutableData::withBytes(payload)});
}
void PYXAVEPClient::handleReport(ZLKEndpointInterface& session, u32 type, u64, Bytes payload) {
  if (type == kAvRecordPacketType) enqueue({{}, &session, ZLKMutableData::withBytes(payload)});
}

// Accepts up to 32 waiting records. If the queue is full or there is no copy of the payload, a
// command is answered with `no_memory`, and a report is dropped.
void PYXAVEPClient::enqueue(QueuedRecord queued) {
  constexpr std::size_t kMaxSize = 32;
  if (queued.payload) {
    const LockGuard lock(queue_lock_);
    if (queue_.size() < kMaxSize) {
      queue_.push_back(std::move(queued));
      command_event_->signal();
      return;
    }
  }
  zlk_log(kLogInfo, "Failed to enqueue command");
  if (queued.command) queued.command->reply(IoStatus::no_memory);
}

// Holds the lock only while it takes the oldest record, so new ones can arrive during the
// execution of a command.
std::optional<PYXAVEPClient::QueuedRecord> PYXAVEPClient::pop_next_record() {
  std::optional<QueuedRecord> first;
  const LockGuard lock(queue_lock_);
  if (queue_.empty()) return first;
  first.emplace(std::move(queue_.front()));
  queue_.pop_front();
  return first;
}

// Executes the waiting commands. While a session has commands in the queue, it keeps the service and all services above
// the service open.
void PYXAVEPClient::execute_commands() {
  Ref<ZLKEndpointInterface> user;
  while (auto queued = pop_next_record()) {
    // Consecutive records of one session share one opening. For the sessions A, A, B, the client
    // is opened for A once, closed when B follows, and closed for B at the end.
    if (queued->session.get() != user.get()) {
      if (user) close(*user);
      user = queued->session;
      open(*user);
    }
    handle_queued_record(*queued);
  }
  if (user) close(*user);
}

void PYXAVEPClient::handle_queued_record(QueuedRecord& queued) {
  if (queued.command && queued.command->type != kAvRecordPacketType) {
    ZLKEndpointInterfaceClientBase::handleCommand(*queued.session, *queued.command, queued.payload->bytes());
    return;
  }
  // The command writes its results into the payload, and the same bytes are then sent back.
  // Records that came as reports are executed without a reply.
  const IoStatus status = execute(queued.payload->writable_bytes());
  if (queued.command) queued.command->reply(status, queued.payload->bytes());
}

// With common commands, the number `kCommonCommandCount` refers to the first command of the
// service; without them, 0 does. Numbers beyond the table give null.
const AVCommand* PYXAVEPClient::find(u32 index) const {
  if (has_common_commands_) {
    if (index < kCommonCommandCount) return &common_commands()[index];
    index -= kCommonCommandCount;
  }
  return index < commands_.size() ? &commands_[index] : nullptr;
}

// Returns the command that the record contains. If it is invalid, logs the reason and returns null.
const AVCommand* PYXAVEPClient::verifyCommand(std::span<const std::byte> record) const {
  const auto refuse = [](const char* why) {
    zlk_log(kLogErrors, "%s", why);
    return nullptr;
  };
  // After the header is read, `remaining` is the number of payload bytes that really arrived, so
  // the size in the header can't reach beyond the record.
  Reader reader(record);
  const auto header = reader.read<AVRecordHeader>();
  if (reader.failed() || header.magic != AVRecordHeader::kMagic) return refuse("Magic verification failed!");
  const AVCommand* const command = find(header.index);
  if (!command) return refuse("Command range verification failed!");
  const bool is_variable = header.flags & AVRecordHeader::kVariableSize;
  // For commands of variable size, the size in the table is a minimum. Otherwise it must match
  // exactly: `Close` takes 16 bytes, no more and no less.
  if (is_variable && (header.size < command->size || header.size > reader.remaining()))
    return refuse("Variable payload verification failed!");
  if (!is_variable && (header.size != command->size || header.size > reader.remaining()))
    return refuse("Fixed payload verification failed!");
  return command->execute ? command : refuse("Handler verification failed!");
}

// The returned status only tells if the record was valid. The outcome of the command itself is in
// the fields of the record.
IoStatus PYXAVEPClient::execute(std::span<std::byte> bytes) {
  const AVCommand* const command = verifyCommand(bytes);
  if (!command) return IoStatus::unknown;
  // The header is cut off, so commands count their fields from the start of the payload.
  // `verifyCommand` has already checked the size that is used here.
  AVRecord record(bytes.subspan(sizeof(AVRecordHeader), Reader(bytes).read<AVRecordHeader>().size));
  command->execute(*this, record);
  return IoStatus::ok;
}

// Puts the header directly before the fields, the layout that `verifyCommand` expects from the
// host as well.
std::vector<std::byte> PYXAVEPClient::make_record(u32 index, u16 flags,
                                                  std::span<const std::byte> fields) const {
  const AVRecordHeader header{.flags = flags, .index = index, .size = static_cast<u32>(fields.size())};
  std::vector<std::byte> record(sizeof header + fields.size());
  std::ranges::copy(bytes_of(header), record.begin());
  std::ranges::copy(fields, record.begin() + sizeof header);
  return record;
}

IoStatus PYXAVEPClient::sendReport(u32 index, std::span<const std::byte> fields) {
  const auto session = this->session();
  if (!session || !is_connected_) return IoStatus::not_ready;
  return session->sendReport(kAvRecordPacketType, {make_record(index, AVRecordHeader::kReport, fields)});
}

// Sends a request and waits for the answer, which overwrites `fields`. Sleeping releases the gate,
// so that other actions can run, among them the one that stores the answer.
IoStatus PYXAVEPClient::sendRecord(u32 index, std::span<std::byte> fields, u16 flags) {
  const auto workloop = getWorkloop();
  return workloop->runAction([&] {
    const auto session = this->session();
    if (!session || !is_connected_) return IoStatus::not_ready;
    // Lives on the stack, and its address is the identifier of the request. The function must
    // therefore not return before the request has been removed from the list.
    PendingRequest request{fields};
    pending_requests_.push_back(&request);
    const auto record = make_record(index, flags, fields);
    const IoStatus status = session->sendCommand(reinterpret_cast<u64>(&request), kAvRecordPacketType, record,
                                                 static_cast<u32>(record.size()));
    // No answer will come after a failure, so the request is completed here, which also ends the
    // loop below.
    if (status != IoStatus::ok) complete_request(&request, status, {});
    while (!request.is_answered) ignore(workloop->sleep(&request));
    return request.status;
  });
}

void PYXAVEPClient::handleResponse(ZLKEndpointInterface&, u64 id, IoStatus status, Bytes data) {
  // An answer shorter than a header gives no fields. The rest is copied below, because the action
  // runs later.
  const Bytes fields = data.subspan(std::min(data.size(), sizeof(AVRecordHeader)));
  schedule_in_gate([this, id, status, copy = std::vector(fields.begin(), fields.end())] {
    complete_request(reinterpret_cast<const PendingRequest*>(id), status, copy);
  });
}

// Stores the host's answer to a request of the firmware. Runs in the gate. Requests that were cancelled with their
// session are ignored.
void PYXAVEPClient::complete_request(const PendingRequest* pending, IoStatus status,
                                     std::span<const std::byte> fields) {
  // The pointer is only compared until it is found in the list. A late answer may carry the
  // address of a request that no longer exists.
  const auto found = std::ranges::find(pending_requests_, pending);
  if (found == pending_requests_.end()) return;
  PendingRequest& request = **found;
  pending_requests_.erase(found);
  // Bytes beyond the caller's buffer are dropped. After a shorter answer, the rest of the buffer
  // keeps what was sent.
  std::ranges::copy(fields.first(std::min(fields.size(), request.fields.size())), request.fields.begin());
  request.status = status;
  request.is_answered = true;
  // Must stay the last step: once the sleeping `sendRecord` continues, the request ceases to
  // exist.
  ZLKWorkloop::wakeup(&request);
}

// Writes a serialized object into the record. The host puts the size of its buffer in field 0 and
// finds the status in field 1, the length in field 2 and the bytes from field 3 on. The length is
// set only on success.
void PYXAVEPClient::replyWithObject(AVRecord& record, const Ref<ZLKObject>& object) {
  constexpr u32 kStatus = 1, kLength = 2, kBytes = 3;
  const u32 capacity = record.get<u32>(0);
  auto output = ZLKSerialize::binarySerializer();
  if (!object) {
    record.set(kStatus, IoStatus::bad_argument);
    return;
  }
  if (!object->serialize(output) || output.bytes().empty()) {
    record.set(kStatus, IoStatus::io_error);
    return;
  }
  const auto bytes = output.bytes();
  const auto to = record.data(kBytes, bytes.size());
  // The object must fit both the size that the host has stated and the space in the record itself.
  if (bytes.size() > capacity || to.empty()) {
    record.set(kStatus, IoStatus::no_memory);
    return;
  }
  std::ranges::copy(bytes, to.begin());
  record.set(kLength, static_cast<u32>(bytes.size()));
  record.set(kStatus, IoStatus::ok);
}
