#include <algorithm>
#include <array>
#include <memory>

#include "hub/framework/endpoints/adapter.h"
#include "hub/framework/endpoints/endpoint.h"
#include "hub/framework/endpoints/peer_buffer.h"
#include "hub/framework/log.h"
#include "kernel/assert.h"
#include "kernel/memory/malloc.h"

namespace {
constexpr u64 kNoMeaning = sizeof(u32);  // in front of a command's data
constexpr u32 kMostCommands = 16;  // of a service that are begun or wait for it; one message may bring more
constexpr u64 kMostParts = 8;
constexpr u16 kAnswers = 0x80;
constexpr u16 kWokeReader = 0x8000;

struct Free {
  void operator()(std::byte* block) const { free(block); }
};
}  // namespace

// A packet from its arrival until its service has dealt with it, on whatever run loop that happens.
struct PacketAdapter::Delivered : RunLoopTask {
  Delivered(PacketAdapter& adapter, Connection& connection, const Packet& packet);

  bool is_command() const { return command.completion == answer_command; }
  bool take_data();
  bool take_data(Bytes from);
  bool take_buffers();
  Bytes answer_of(IoStatus status);

  PacketAdapter& adapter;
  Connection& connection;
  Packet packet;
  const u32 life;  // of the endpoint
  std::unique_ptr<std::byte[], Free> data;
  std::array<u8, kLongestAnswer> answer;
  PeerBuffer reply;
  BufferAnswer reply_place{};
  HMX_command command;
};

PacketAdapter::Delivered::Delivered(PacketAdapter& adapter, Connection& connection, const Packet& packet)
    : adapter(adapter),
      connection(connection),
      packet(packet),
      life(adapter.endpoint_.life()),
      command{.code = packet.type,
              .reply = Writer(answer),
              .client = &adapter.endpoint_,
              .completion = answer_command,
              .context = this,
              .packet = &this->packet} {
  function = [](RunLoopTask& task) {
    Delivered& delivered = static_cast<Delivered&>(task);
    delivered.connection.service.service().handleMessage(delivered.command);
  };
  if (packet.category == PacketCategory::command || packet.category == PacketCategory::command_with_buffers)
    return;
  command.code = packet.category == PacketCategory::response ? kResponse : kReport;
  command.completion = [](HMX_command& completed, IoStatus) {
    delete static_cast<Delivered*>(completed.context);
  };
}

bool PacketAdapter::Delivered::take_data() {
  if (packet.category == PacketCategory::command_with_buffers) return take_buffers();
  if (!is_command()) return take_data(packet.payload);
  return packet.payload.size() >= kNoMeaning && take_data(packet.payload.subspan(kNoMeaning));
}

bool PacketAdapter::Delivered::take_data(Bytes from) {
  data.reset(static_cast<std::byte*>(malloc(from.size())));
  if (!data && !from.empty()) return false;
  std::ranges::copy(from, data.get());
  packet.payload = command.data = {data.get(), from.size()};
  return true;
}

bool PacketAdapter::Delivered::take_buffers() {
  Reader reader(packet.payload);
  const auto buffers = reader.read<CommandBuffers>();
  if (reader.failed()) return false;
  if (PeerBuffer request; buffers.request_size)
    if (!request.map(buffers.request, buffers.request_size) || !take_data(request.bytes)) return false;
  if (!buffers.reply_size) return true;
  if (!reply.map(buffers.reply, buffers.reply_size)) return false;
  reply_place.address = buffers.reply;
  command.reply = Writer({reinterpret_cast<u8*>(reply.bytes.data()), reply.bytes.size()});
  return true;
}

Bytes PacketAdapter::Delivered::answer_of(IoStatus status) {
  const u64 size = status == IoStatus::ok ? command.reply.used() : 0;
  if (packet.category == PacketCategory::command) return std::as_bytes(std::span(answer).first(size));
  reply.give_back();
  reply_place.size = static_cast<u32>(size);
  if (status != IoStatus::ok) reply_place.address = 0;
  return bytes_of(reply_place);
}

u32 PacketAdapter::connection_of(const ServiceRecord& service) const {
  if (connections_ && !connections_->next) return connections_->id;
  for (const Connection* at = connections_; at; at = at->next)
    if (&at->service == &service) return at->id;
  return 0;
}

// The other side learns from a report that it was woken for it.
bool PacketAdapter::sendReport(const ServiceRecord& service, u32 reason, u32 flags,
                               std::span<const RingPart> parts) {
  if (parts.empty() || parts.size() > kMostParts || parts[0].size() < sizeof(HMX_report_header)) return false;
  auto header = Reader(parts[0]).read<HMX_report_header>();
  if (flags & kWakeHost && !endpoint_.is_running()) header.flags |= kWokeReader;
  std::array<RingPart, kMostParts + 1> all{bytes_of(header), parts[0].subspan(sizeof header)};
  const auto end = std::ranges::copy(parts.subspan(1), all.begin() + 2).out;
  return send(connection_of(service), HMX_get_time(), {all.begin(), end}, flags, reason);
}

bool PacketAdapter::send(u32 connection, u64 time, std::span<const RingPart> parts, u32 flags, u32 reason) {
  const LockGuard in_order(endpoint_.lock);
  const TransportHeader transport{.sequence = sequence_++, .time = time};
  std::array<RingPart, kMostParts + 2> all{bytes_of(transport)};
  const auto end = std::ranges::copy(parts, all.begin() + 1).out;
  return endpoint_.enqueueReport(connection, {all.begin(), end}, flags, reason);
}

bool PacketAdapter::has_room() const {
  for (const Connection* at = connections_; at; at = at->next)
    if (__atomic_load_n(&at->commands, __ATOMIC_ACQUIRE) >= kMostCommands) return false;
  return true;
}

// Nothing in a message is trusted: what does not fit its own lengths ends it.
void PacketAdapter::receive(u32 connection, Bytes message) {
  Connection* to = connections_;
  while (to && to->id != connection) to = to->next;
  PacketReader packets(message);
  if (!to || !packets.has_headers())
    return HMX_log(kLogError, "%s: dropped %zu bytes for %#x", endpoint_.name, message.size(), connection);
  if (packets.transport_version() != TransportHeader::kVersion)
    return HMX_log(kLogError, "Cannot handle version=%d", packets.transport_version());
  while (const auto packet = packets.next()) take(*to, *packet);
}

void PacketAdapter::take(Connection& connection, const Packet& packet) {
  constexpr PacketCategory kLastCategory{4};
  if (packet.category > kLastCategory) return;
  auto delivered = std::make_unique<Delivered>(*this, connection, packet);
  const bool is_command = delivered->is_command();
  if (!delivered->take_data())
    return is_command ? answer(connection, packet, endpoint_.life(), IoStatus::bad_argument) : void();
  __atomic_add_fetch(&connection.commands, is_command, __ATOMIC_RELAXED);
  connection.service.service().run_loop->run(static_cast<RunLoopTask&>(*delivered.release()));
}

void PacketAdapter::answer_command(HMX_command& completed, IoStatus status) {
  const std::unique_ptr<Delivered> delivered(static_cast<Delivered*>(completed.context));
  Connection& connection = delivered->connection;
  delivered->adapter.answer(connection, delivered->packet, delivered->life, status,
                            delivered->answer_of(status));
  if (__atomic_fetch_sub(&connection.commands, 1, __ATOMIC_ACQ_REL) == kMostCommands)
    delivered->adapter.endpoint_.readOn();
}

void PacketAdapter::answer(const Connection& connection, const Packet& command, u32 life, IoStatus status,
                           Bytes data) {
  const LockGuard guard(endpoint_.lock);
  if (life != endpoint_.life()) return;
  const HMX_report_header header = HMX_report_header_init(
      command.type | kAnswers, sizeof status + data.size(), PacketCategory::response, command.sequence);
  const RingPart parts[] = {bytes_of(header), bytes_of(status), data};
  if (!send(connection.id, 0, parts, kRingNow | kAnswer, 0))
    HMX_log(kLogError, "%s: queue is full (%d:%s:%d,%#x)", "_sendResponse", static_cast<int>(endpoint_.kind),
            endpoint_.name, connection.id, 0);
}
