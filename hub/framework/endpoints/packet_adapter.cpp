#include <algorithm>
#include <array>
#include <memory>

#include "hub/framework/endpoints/adapter.h"
#include "hub/framework/endpoints/endpoint.h"
#include "hub/framework/endpoints/peer_buffer.h"
#include "hub/framework/endpoints/table.h"
#include "hub/framework/log.h"
#include "hub/framework/logging/packed_log.h"
#include "hub/framework/profile/profiler.h"
#include "kernel/assert.h"
#include "kernel/memory/malloc.h"

namespace {
constexpr u64 kCommandPaddingSize = sizeof(u32);  // size of an unused word before a command's data
// Maximum number of unanswered commands per service. The commands of a single message can exceed this limit.
constexpr u32 kMaxUnansweredCommands = 16;
constexpr u64 kMaxParts = 8;
constexpr u16 kAnswerFlag = 0x80;

struct Free {
  void operator()(std::byte* block) const { free(block); }
};
}  // namespace

// A received packet. This object exists until the service has handled the packet and, for a command, until the answer
// has been written.
struct PacketAdapter::DeliveredPacket : RunLoopTask {
  DeliveredPacket(PacketAdapter& adapter, Connection& connection, const Packet& packet);

  bool is_command() const { return kind == RunLoopTask::command; }
  bool copy_data();
  bool copy_data(Bytes from);
  bool map_buffers();
  void complete(IoStatus with);

  PacketAdapter& adapter;
  Connection& connection;
  Packet packet;
  const u32 generation;  // HMXEndpoint::generation() when the packet arrived
  std::unique_ptr<std::byte[], Free> data;
  std::array<u8, kMaxAnswerSize> answer;
  PeerBuffer reply;
  BufferAnswer reply_place{};
  HMX_command command;
  IoStatus status{};
  Bytes answered;
};

PacketAdapter::DeliveredPacket::DeliveredPacket(PacketAdapter& adapter, Connection& connection,
                                                const Packet& packet)
    : adapter(adapter),
      connection(connection),
      packet(packet),
      generation(adapter.endpoint_.generation()),
      command{.code = packet.type,
              .reply = Writer(answer),
              .client = &adapter.endpoint_,
              .completion = answer_command,
              .context = this,
              .packet = this->packet} {
  function = [](RunLoopTask& task) {
    DeliveredPacket& delivered = static_cast<DeliveredPacket&>(task);
    delivered.connection.service.service().handleMessage(delivered.command);
  };
  if (packet.category == PacketCategory::command || packet.category == PacketCategory::command_with_buffers) {
    kind = RunLoopTask::command;
    return;
  }
  command.code = packet.category == PacketCategory::response ? kPeerResponse : kPeerReport;
  command.completion = [](HMX_command& completed, IoStatus) {
    delete static_cast<DeliveredPacket*>(completed.context);
  };
}

bool PacketAdapter::DeliveredPacket::copy_data() {
  if (packet.category == PacketCategory::command_with_buffers) return map_buffers();
  if (!is_command()) return copy_data(packet.payload);
  return packet.payload.size() >= kCommandPaddingSize &&
         copy_data(packet.payload.subspan(kCommandPaddingSize));
}

bool PacketAdapter::DeliveredPacket::copy_data(Bytes from) {
  data.reset(static_cast<std::byte*>(malloc(from.size())));
  if (!data && !from.empty()) return false;
  std::ranges::copy(from, data.get());
  packet.payload = command.data = {data.get(), from.size()};
  return true;
}

bool PacketAdapter::DeliveredPacket::map_buffers() {
  Reader reader(packet.payload);
  const auto buffers = reader.read<CommandBuffers>();
  if (reader.failed()) return false;
  if (PeerBuffer request; buffers.request_size)
    if (!request.map(buffers.request, buffers.request_size) || !copy_data(request.bytes())) return false;
  if (!buffers.reply_size) return true;
  if (!reply.map(buffers.reply, buffers.reply_size)) return false;
  reply_place.address = buffers.reply;
  command.reply = Writer({reinterpret_cast<u8*>(reply.bytes().data()), reply.bytes().size()});
  return true;
}

void PacketAdapter::DeliveredPacket::complete(IoStatus with) {
  status = with;
  data.reset();
  const u64 size = status == IoStatus::ok ? command.reply.used() : 0;
  if (packet.category == PacketCategory::command) {
    answered = std::as_bytes(std::span(answer).first(size));
  } else {
    reply.release_memory();
    reply_place.size = reply_place.address ? static_cast<u32>(size) : 0;
    if (status != IoStatus::ok) reply_place.address = 0;
    answered = bytes_of(reply_place);
  }
}

u32 PacketAdapter::find_connection_id(const ServiceRecord& service) const {
  if (connections_ && !connections_->next) return connections_->id;
  for (const Connection* at = connections_; at; at = at->next)
    if (&at->service == &service) return at->id;
  return 0;
}

// Sends a report. The report's header says whether the other side was woken for the report.
bool PacketAdapter::sendReport(const ServiceRecord& service, u32 reason, u32 flags,
                               std::span<const PayloadPart> parts) {
  if (parts.empty() || parts.size() > kMaxParts || parts[0].size() < sizeof(HMX_report_header)) return false;
  auto header = Reader(parts[0]).read<HMX_report_header>();
  if (flags & kWakeHost && !endpoint_.is_running()) {
    header.flags |= kHostWokenFlag;
    if (Profiler* const profiler = HMX_profiler_get(WakeProfiler::kProfilerIndex))
      HMX_profile_wake(profiler, reason, &endpoint_);
  }
  std::array<PayloadPart, kMaxParts + 1> all{bytes_of(header), parts[0].subspan(sizeof header)};
  const auto end = std::ranges::copy(parts.subspan(1), all.begin() + 2).out;
  return send(find_connection_id(service), HMX_get_time(), {all.begin(), end}, flags, reason);
}

bool PacketAdapter::send(u32 connection, u64 time, std::span<const PayloadPart> parts, u32 flags,
                         u32 reason) {
  const LockGuard in_order(endpoint_.lock);
  const TransportHeader transport = HMX_transport_header_init(sequence_++, time);
  std::array<PayloadPart, kMaxParts + 2> all{bytes_of(transport)};
  const auto end = std::ranges::copy(parts, all.begin() + 1).out;
  return endpoint_.enqueueReport(connection, {all.begin(), end}, flags, reason);
}

bool PacketAdapter::has_space() const {
  for (const Connection* at = connections_; at; at = at->next)
    if (__atomic_load_n(&at->commands, __ATOMIC_ACQUIRE) >= kMaxUnansweredCommands) return false;
  return true;
}

// Handles the packets of a message. Messages are not trusted: a packet with a wrong length ends the message.
void PacketAdapter::receive(u32 connection, Bytes message) {
  Connection* to = connections_;
  while (to && to->id != connection) to = to->next;
  PacketReader packets(message, PacketVersion::hub);
  if (!to || !packets.has_headers())
    return HMX_log(kLogError, "%s: dropped %zu bytes for %#x", endpoint_.name, message.size(), connection);
  if (packets.transport_version() != TransportHeader::kVersion)
    return HMX_log(kLogError, "Cannot handle version=%d", packets.transport_version());
  while (const auto packet = packets.next()) handle_packet(*to, *packet);
}

void PacketAdapter::handle_packet(Connection& connection, const Packet& packet) {
  constexpr PacketCategory kLastCategory{4};
  if (packet.category > kLastCategory) return;
  auto delivered = std::make_unique<DeliveredPacket>(*this, connection, packet);
  const bool has_data = delivered->copy_data();
  if (!delivered->is_command() && !has_data) return;
  if (delivered->is_command()) __atomic_add_fetch(&connection.commands, 1, __ATOMIC_RELAXED);
  DeliveredPacket& taken = *delivered.release();
  if (!has_data) return HMX_command_complete(taken.command, IoStatus::bad_argument);
  connection.service.service().run_loop->run(static_cast<RunLoopTask&>(taken));
}

void PacketAdapter::answer_command(HMX_command& completed, IoStatus status) {
  DeliveredPacket* const delivered = static_cast<DeliveredPacket*>(completed.context);
  delivered->complete(status);
  delivered->next = nullptr;
  delivered->adapter.answer(*delivered);
}

void PacketAdapter::answer(DeliveredPacket& delivered) {
  {
    const LockGuard in_order(endpoint_.lock);
    *last_answer_ = &delivered;
    last_answer_ = &delivered.next;
  }
  send_answers();
}

// Sends the waiting answers in order until one does not fit.
void PacketAdapter::send_answers() {
  bool has_room_again = false;
  {
    const LockGuard in_order(endpoint_.lock);
    while (first_answer_) {
      DeliveredPacket& first = static_cast<DeliveredPacket&>(*first_answer_);
      if (!send_answer(first)) {
        if (endpoint_.is_running()) HMX_schedule_report_retry();
        break;
      }
      first_answer_ = first.next;
      if (!first_answer_) last_answer_ = &first_answer_;
      has_room_again |=
          __atomic_fetch_sub(&first.connection.commands, 1, __ATOMIC_ACQ_REL) == kMaxUnansweredCommands;
      delete &first;
    }
  }
  if (has_room_again) endpoint_.resume_reading();
}

bool PacketAdapter::send_answer(const DeliveredPacket& delivered) {
  // If the other side has restarted, it does not expect this answer.
  if (delivered.generation != endpoint_.generation()) return true;
  const Packet& command = delivered.packet;
  const HMX_report_header header =
      HMX_report_header_init(command.type | kAnswerFlag, sizeof delivered.status + delivered.answered.size(),
                             PacketCategory::response, command.sequence);
  const PayloadPart parts[] = {bytes_of(header), bytes_of(delivered.status), delivered.answered};
  const bool is_sent = send(delivered.connection.id, 0, parts, kNotifyNow | kReportIsAnswerFlag, 0);
  if (!is_sent) --sequence_;  // the sequence number is used again when the answer is repeated
  if (!is_sent && !waits_for_room_)
    HMX_os_log(kLogError, "%s: queue is full (%d:%s:%d,%#x)", "_sendResponse",
               static_cast<int>(endpoint_.kind), endpoint_.name, delivered.connection.id, 0);
  waits_for_room_ = !is_sent;
  return is_sent;
}

void PacketAdapter::stateChanged(EndpointState state) {
  if (state == EndpointState::running) send_answers();
  EndpointAdapter::stateChanged(state);
}
