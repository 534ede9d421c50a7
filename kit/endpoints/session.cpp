#include "kit/endpoints/session.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <limits>

#include "common/reader.h"
#include "kit/endpoints/endpoint.h"
#include "kit/endpoints/out_of_line.h"
#include "kit/endpoints/packet_types.h"
#include "kit/log.h"
#include "kit/objects/serialize.h"
#include "kit/work/time.h"

bool ZLKEndpointInterface::start(ZLKService* provider) {
  ZLKService::start(provider);
  endpoint_ = _ZLKDynamicCast<ZLKEndpointImplBase>(provider);
  ZLK_ASSERT(endpoint_, "_provider");
  id_ = static_cast<u32>(get_number("interface-id", 0));
  is_remote_ = getPropertyByName("interface-remote").get() == ZLKTrue();
  if (const auto role = provider->getPropertyByName("role")) setPropertyByName("role", role);
  setPropertyByName("remote-open", ZLKFalse());
  // The callback may use `this`, since stop() removes the property.
  setPropertyByName("DebugState", ZLKSerializer::withCallback(
                                      [this](ZLKSerialize& output) { return write_debug_state(output); }));
  return true;
}

void ZLKEndpointInterface::stop(ZLKService* provider) {
  const Statistics& seen = statistics_;
  ZLK_ASSERT(!has_unanswered_commands(), "inResp == inCmd");
  zlk_log(kLogInfo, "[%p:%s] if:%d inCmd:%d inResp:%d outRepErr:%d outCmdErr:%d t:%lld",
          static_cast<void*>(this), name()->getCStringNoCopy(), id_, seen.commands_in, seen.responses_out,
          seen.failed_reports, seen.failed_commands, static_cast<long long>(pyx_time_now_ticks()));
  setPropertyByName("DebugState", nullptr);
  ZLKService::stop(provider);
}

bool ZLKEndpointInterface::write_debug_state(ZLKSerialize& output) const {
  const auto state = ZLKDictionary::create();
  char text[64];
  {
    const LockGuard lock(lock_);
    const Statistics& seen = statistics_;
    std::snprintf(text, sizeof text, "%u,%u,%u,%u,%u,%u", seen.commands_in, seen.responses_out,
                  seen.reports_in, seen.commands_out, seen.responses_in, seen.reports_out);
    state->setObject("state", ZLKNumber::withNumber(phase_));
  }
  state->setObject("stats", ZLKString::withCString(text));
  return state->serialize(output);
}

void ZLKEndpointInterface::didTerminate(ZLKService* provider, bool* defer) {
  unpublish_interface();
  {
    const LockGuard lock(lock_);
    *defer = waits_for_answers_ = has_unanswered_commands();
  }
  ZLKService::didTerminate(provider, defer);
}

IoStatus ZLKEndpointInterface::setProperty(Ref<ZLKObject> key, Ref<ZLKObject> value,
                                           const ZLKService* requester) {
  if (!key->isEqualTo(ZLKString("SessionStart")))
    return ZLKService::setProperty(std::move(key), std::move(value), requester);
  const LockGuard lock(lock_);
  if (value.get() == ZLKTrue() && starts_ < std::numeric_limits<u32>::max()) {
    ++starts_;
    return IoStatus::ok;
  }
  if (value.get() == ZLKFalse() && starts_ > 0) {
    --starts_;
    return IoStatus::ok;
  }
  return IoStatus::bad_argument;
}

IoStatus ZLKEndpointInterface::report(const char* what, IoStatus status) const {
  if (status != IoStatus::ok)
    zlk_log(kLogErrors, "[%s:#%u] %s:0x%x", class_name(), getInstanceNumber(), what,
            static_cast<u32>(status));
  return status;
}

// If the other side of the endpoint has published the session, tells that side which client has opened it.
bool ZLKEndpointInterface::handleOpen(ZLKService& client) {
  const bool is_open = ZLKService::handleOpen(client);
  const u64 number = client.getInstanceNumber();
  if (is_remote_)
    ignore(report("kIOPPacketTypeOpenInterface", send_report(kPacketSessionOpened, {bytes_of(number)})));
  return is_open;
}
void ZLKEndpointInterface::handleClose(ZLKService& client) {
  ZLKService::handleClose(client);
  const u64 number = client.getInstanceNumber();
  if (is_remote_)
    ignore(report("kIOPPacketTypeCloseInterface", send_report(kPacketSessionClosed, {bytes_of(number)})));
}

Ref<ZLKEndpointInterfaceClient> ZLKEndpointInterface::client() const {
  const LockGuard lock(lock_);
  return client_;
}

bool ZLKEndpointInterface::open(ZLKEndpointInterfaceClient& client, const ZLKDictionary* properties) {
  return getWorkloop()->runAction([&] {
    if (!open(client)) return false;
    bool is_connected;
    {
      const LockGuard lock(lock_);
      client_ = &client;
      is_connected = endpoint_->getPropertyByName("ep-connected").get() == ZLKTrue();
      if (is_connected) phase_ = connected;
    }
    const IoStatus status = endpoint_->open(*this) ? publish(properties) : IoStatus::error;
    if (status == IoStatus::ok) {
      if (is_connected) client.handleNotification(*this, SessionEvent::connected);
      return true;
    }
    ignore(report("_sendPublishReport", status));
    close(client);
    return false;
  });
}

void ZLKEndpointInterface::close(ZLKService& client) {
  getWorkloop()->runAction([&] {
    if (const auto own = this->client(); own.get() == &client) {
      own->handleNotification(*this, SessionEvent::will_disconnect);
      unpublish_interface();
      own->handleNotification(*this, SessionEvent::did_disconnect);
      endpoint_->close(*this);
      const LockGuard lock(lock_);
      client_ = nullptr;
    }
    ZLKService::close(client);
  });
}

IoStatus ZLKEndpointInterface::publish(const ZLKDictionary* properties) {
  if (is_remote_) return IoStatus::ok;
  std::array<char, kPublishedNameSize> name{};
  const auto provider = client()->getProvider();
  const auto text = (provider ? *provider : *endpoint_).name();
  std::snprintf(name.data(), name.size(), "%s", text->getCStringNoCopy());
  auto output = ZLKSerialize::binarySerializer();
  if (properties && !output.addObject(const_cast<ZLKDictionary&>(*properties))) return IoStatus::error;
  const IoStatus status = send_report(kPacketSessionPublished, {bytes_of(name), output.bytes()});
  is_published_ = status == IoStatus::ok;
  return status;
}

void ZLKEndpointInterface::unpublish_interface() {
  constexpr u32 kNothing = 0;
  if (__atomic_exchange_n(&is_published_, false, __ATOMIC_ACQ_REL))
    ignore(report("_sendTerminateReport", send_report(kPacketSessionTerminated, {bytes_of(kNothing)})));
}

IoStatus ZLKEndpointInterface::sendReport(u16 type, std::initializer_list<Bytes> payload) {
  if (!(state() & kInactive)) return send_report(type, payload);
  const LockGuard lock(lock_);
  ++statistics_.failed_reports;
  return IoStatus::offline;
}

IoStatus ZLKEndpointInterface::send_report(u16 type, std::initializer_list<Bytes> payload) {
  const LockGuard lock(lock_);
  // Most reports are refused while the endpoint is stopped. Those about new and ended sessions are kept for the host
  // then, and only refused after termination.
  const Phase first_refused = is_session_notification(type) ? terminated : disconnecting;
  IoStatus status = IoStatus::offline;
  if (phase_ < first_refused)
    status = endpoint_->sendPacket(id_, {PacketCategory::report, type, ++sequence_}, payload);
  ++(status == IoStatus::ok ? statistics_.reports_out : statistics_.failed_reports);
  return status;
}

IoStatus ZLKEndpointInterface::sendCommand(u64 id, u16 type, Bytes payload, u32 response_size, u32 options) {
  constexpr u32 kCommandHeader = 0;
  const bool is_ending = state() & kInactive;
  if (options && !endpoint_->shared_allocations()) return IoStatus::unsupported;
  OutOfLineBufferLocations locations;
  Ref<SharedAllocation> data, response;
  if (options & kDataOutOfLine) {
    data = SharedAllocation::allocate(payload.size());
    if (!data) return log_missing_buffer("outputBuffer");
    std::ranges::copy(payload, data->bytes.begin());
    data->sync_for_peer();
    locations.output = data->address();
    locations.output_size = static_cast<u32>(payload.size());
    payload = {};
  }
  if (options & kResponseOutOfLine) {
    response = SharedAllocation::allocate(response_size);
    if (!response) return log_missing_buffer("responseBuffer");
    response->sync_for_peer();
    locations.input = response->address();
    locations.input_size = response_size;
  }
  const LockGuard lock(lock_);
  if (is_ending || phase_ >= disconnecting) {
    ++statistics_.failed_commands;
    return IoStatus::offline;
  }
  const Packet packet{.category = options ? PacketCategory::command_with_buffers : PacketCategory::command,
                      .type = type,
                      .sequence = ++sequence_,
                      .response_size = response_size};
  pending_.push_back({packet.sequence, id, data, response});
  const Bytes buffers = options ? bytes_of(locations) : Bytes();
  const IoStatus status = endpoint_->sendPacket(id_, packet, {bytes_of(kCommandHeader), buffers, payload});
  if (status != IoStatus::ok) pending_.pop_back();
  ++(status == IoStatus::ok ? statistics_.commands_out : statistics_.failed_commands);
  return status;
}

void ZLKEndpointInterface::handleResponse(const Packet& packet) {
  IoStatus status;
  if (packet.payload.size() < sizeof status) return;
  Pending answered;
  {
    const LockGuard lock(lock_);
    const auto found = std::ranges::find(pending_, packet.sequence, &Pending::sequence);
    if (found == pending_.end()) {
      zlk_log(kLogErrors, "%s: dropping response for command seq:%x", "handleResponseSubPacket",
              packet.sequence);
      return;
    }
    answered = std::move(*found);
    pending_.erase(found);
    ++statistics_.responses_in;
  }
  std::memcpy(&status, packet.payload.data(), sizeof status);
  Bytes data = packet.payload.subspan(sizeof status);
  if (answered.response) {
    answered.response->sync_for_cpu();
    data = answered.response->bytes.first(
        std::min<std::size_t>(packet.response_size, answered.response->bytes.size()));
  }
  if (const auto client = this->client()) client->handleResponse(*this, answered.id, status, data);
}

void ZLKEndpointInterface::handleReport(const Packet& packet) {
  if (packet.type == kPacketReleaseMemory) {
    if (SharedAllocations* const allocations = endpoint_->shared_allocations())
      allocations->remove(Reader(packet.payload).read<MemoryAllocation>().cookie);
    return;
  }
  const auto client = this->client();
  if (!client) {
    zlk_log(kLogErrors, "Endpoint client not evailable");
    return;
  }
  {
    const LockGuard lock(lock_);
    ++statistics_.reports_in;
  }
  if (packet.type != kPacketSessionOpened && packet.type != kPacketSessionClosed) {
    client->handleReport(*this, packet.type, packet.time, packet.payload);
    return;
  }
  const bool is_open = packet.type == kPacketSessionOpened;
  client->handleNotification(*this, is_open ? SessionEvent::opened : SessionEvent::closed);
  setPropertyByName("remote-open", zlk_boolean(is_open));
}

void ZLKEndpointInterface::handleCommand(const ZLKCommand& command, Bytes payload, IoStatus status) {
  {
    const LockGuard lock(lock_);
    ++statistics_.commands_in;
  }
  const auto client = this->client();
  if (status != IoStatus::ok) {
    command.reply(status);
    return;
  }
  if (command.type == kPacketAllocateMemory) {
    handle_memory_request(command, payload);
    return;
  }
  if (!client) {
    zlk_log(kLogErrors, "Endpoint client not evailable");
    command.reply(IoStatus::offline);
    return;
  }
  client->handleCommand(*this, command, payload);
}

void ZLKEndpointInterface::handle_memory_request(const ZLKCommand& command, Bytes payload) {
  SharedAllocations* const allocations = endpoint_->shared_allocations();
  if (!allocations) {
    command.reply(IoStatus::no_resources);
    return;
  }
  const auto buffer = SharedAllocation::allocate(Reader(payload).read<u32>());
  if (!buffer) {
    command.reply(log_missing_buffer("handleAllocateOOBCommand"));
    return;
  }
  buffer->sync_for_peer();
  allocations->add(buffer);
  const MemoryAllocation allocation{buffer->address(), reinterpret_cast<u64>(buffer->cookie)};
  command.reply(IoStatus::ok, bytes_of(allocation));
}

void ZLKEndpointInterface::handleEndpointEvent(SessionEvent event) {
  ZLK_ASSERT(!getWorkloop()->onThread(), "!getWorkloop()->onThread()");
  const auto enter = [&] {
    if (event != SessionEvent::space_available) phase_ = Phase{static_cast<u32>(event)};
    if (event == SessionEvent::terminated) pending_.clear();
  };
  const bool can_still_send = event == SessionEvent::will_disconnect;
  Ref<ZLKEndpointInterfaceClient> client;
  {
    const LockGuard lock(lock_);
    // If the endpoint was already connected when the session was opened, open() has notified the client.
    if (event == SessionEvent::connected && phase_ == connected) return;
    client = client_;
    if (!can_still_send) enter();
  }
  if (client) client->handleNotification(*this, event);
  if (!can_still_send) return;
  const LockGuard lock(lock_);
  enter();
}

// Sends the answer to a command. If the other side has restarted since the command arrived, no answer is sent, since
// the other side could take it for the answer to a new command with the same number.
void ZLKEndpointInterface::sendResponse(u32 connection, const Packet& packet,
                                        std::initializer_list<Bytes> data) {
  const auto send = [&](std::initializer_list<Bytes> data) {
    return connection == endpoint_->connection_count() ? endpoint_->sendPacket(id_, packet, data)
                                                       : IoStatus::offline;
  };
  if (send(data) == IoStatus::no_space) {  // each command must be answered
    const IoStatus status = IoStatus::no_space;
    ignore(send({bytes_of(status)}));
  }
  finish_command();
}

// If the session has ended and only waited for this command, it is released.
void ZLKEndpointInterface::finish_command() {
  bool is_last = false;
  {
    const LockGuard lock(lock_);
    ZLK_ASSERT(has_unanswered_commands(), "inResp < inCmd");
    ++statistics_.responses_out;
    is_last = waits_for_answers_ && !has_unanswered_commands();
  }
  bool defers = false;
  if (is_last) ZLKService::didTerminate(endpoint_, &defers);
}

ZLKCommand::ZLKCommand(ZLKEndpointInterface& session, const Packet& packet, Ref<OutOfLineBuffers> buffers)
    : type(packet.type),
      response_size(buffers && buffers->has_output() ? buffers->output_size() : packet.response_size),
      session_(&session),
      buffers_(std::move(buffers)),
      connection_(session.endpoint_->connection_count()),
      sequence_(packet.sequence) {}

void ZLKCommand::discard() const { session_->finish_command(); }

// The buffers are returned to the sender before it receives the answer.
void ZLKCommand::reply(IoStatus status, Bytes data) const {
  const Packet packet{.category = PacketCategory::response, .type = type, .sequence = sequence_};
  if (!buffers_) {
    session_->sendResponse(connection_, packet, {bytes_of(status), data});
    return;
  }
  if (!buffers_->has_output()) {
    const auto kept = ZLKMutableData::withBytes(data);  // copied, because it may be in the sender's memory
    buffers_->close();
    if (!kept) status = IoStatus::no_memory;
    session_->sendResponse(connection_, packet, {bytes_of(status), kept ? kept->bytes() : Bytes()});
    return;
  }
  const OutOfLineAnswer answer = buffers_->finish(data, status == IoStatus::ok);
  const Bytes description = bytes_of(answer);
  session_->sendResponse(
      connection_, packet,
      {bytes_of(status), description.first(answer.cookie ? description.size() : sizeof answer.locations)});
}
