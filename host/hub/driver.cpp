#include "host/hub/driver.h"

#include <algorithm>
#include <array>

#include "common/reader.h"
#include "host/hub/motion_reports.h"
#include "host/text.h"
#include "hub/framework/services/protocol.h"

namespace host {
namespace {
std::string packet_type_name(const Packet& packet) {
  if (packet.category == PacketCategory::report)
    return packet.type == kServiceDescriptor ? "there is a service" : "";
  if (packet.category != PacketCategory::command) return "";
  Reader payload(packet.payload);
  payload.read<u32>();  // unused
  switch (packet.type) {
    case kGetProperty: return print("get property %u", payload.read<u32>());
    case kSetProperty: return print("set property %u", payload.read<u32>());
    case kGetReportDescriptor: return "get the report descriptor";
    case kGetReport: return "get a report";
    case kSetReport: return "set a report";
    case kOpenClient: return "a client opens";
    case kCloseClient: return "a client closes";
    default: return "";
  }
}

std::string motion_packet_name(const Packet& packet) {
  const bool is_report = packet.category == PacketCategory::report && packet.type == kSensorData;
  return is_report ? describe_motion_report(packet.payload) : packet_type_name(packet);
}
}  // namespace

u16 HubService::send(PacketCategory category, u32 code, std::span<const std::byte> payload) {
  const Packet packet{.category = category,
                      .type = static_cast<u16>(code),
                      .sequence = ++tag_,
                      .response_size = kMaxAnswerSize};
  const PacketHeaders headers(packet, payload.size(), tag_, 0, PacketVersion::hub);
  const std::array parts{headers.bytes(), payload};
  const auto is_sent = [&] { return link_.send(parts, connection_) == RingStatus::written; };
  if (!is_sent() && !session_.run_until(is_sent))
    throw std::runtime_error("the ring for commands to " + name + " remains full");
  return tag_;
}

u16 HubService::send(u32 code, std::span<const std::byte> data) {
  constexpr u32 kNoMeaning = 0;
  return send(PacketCategory::command, code, join(bytes_of(kNoMeaning), data));
}

HubAnswer HubService::wait_for_answer(u16 tag) {
  if (!session_.run_until([&] { return answers.contains(tag); }))
    throw std::runtime_error(
        print("%s does not answer the command with tag %u within a second", name.c_str(), tag));
  return answers.extract(tag).mapped();
}

HubAnswer HubService::command(u32 code, std::span<const std::byte> data) {
  return wait_for_answer(send(code, data));
}
HubAnswer HubService::get(u32 key) { return command(kGetProperty, bytes_of(key)); }
IoStatus HubService::set(u32 key, std::span<const std::byte> data) {
  return command(kSetProperty, join(bytes_of(key), data)).status;
}

HubAnswer HubService::command(u32 code, std::span<const std::byte> data, u32 max_answer_size) {
  const auto allocate = [&](u64 size) { return size ? session_.memory.allocate(size) : Buffer{}; };
  const Buffer request = allocate(data.size()), reply = allocate(max_answer_size);
  std::ranges::copy(data, request.bytes.begin());
  const CommandBuffers buffers{.unused = 0,
                               .reply = reply.address,
                               .request = request.address,
                               .reply_size = max_answer_size,
                               .request_size = static_cast<u32>(data.size())};
  HubAnswer answer = wait_for_answer(send(PacketCategory::command_with_buffers, code, bytes_of(buffers)));
  const u32 size = Reader(answer.data).read<BufferAnswer>().size;
  if (size > max_answer_size)
    throw std::runtime_error(
        print("%s claims an answer of %u bytes, but its buffer has %u", name.c_str(), size, max_answer_size));
  const auto written = reply.bytes.first(size);
  answer.data.assign(written.begin(), written.end());
  for (const Buffer& buffer : {request, reply})
    if (buffer.address) session_.memory.release(buffer);
  return answer;
}

void HubService::receive(const Packet& packet) {
  if (packet.category == PacketCategory::response) {
    Reader reader(packet.payload);
    const auto status = reader.read<IoStatus>();
    answers[packet.sequence] = {status, join(reader.read_bytes(reader.remaining()))};
    return;
  }
  const HubReport report{packet.type, packet.sequence, packet.time, join(packet.payload), packet.flags};
  if (on_report)
    on_report(report);
  else
    reports.push_back(report);
}

HubDriver::HubDriver(Session& session) : session_(session) {
  for (u32 i = 0; i < kEndpointCount; ++i) {
    LinkEndpoint& link =
        links_.emplace_back(session, kFirstEndpoint + i,
                            LinkConfig{LinkHandshake::wait_for_ready, LinkActivation::controlled_by_client});
    link.on_record = [this, &link](const RingRecord& record) { receive(link, record); };
    link.interface_name = [this, &link](u32 connection) {
      const auto known = services_.find({link.number, connection});
      const std::string place = print("%u/%#x", link.number, connection);
      return known == services_.end() ? place : known->second.name + ' ' + place;
    };
    link.packet_type_name = packet_type_name;
  }
}

void HubDriver::receive(LinkEndpoint& link, const RingRecord& record) {
  PacketReader packets(record.payload);
  while (const auto packet = packets.next()) receive(link, record.interface, *packet);
  if (packets.remaining())
    throw std::runtime_error(print("endpoint %u sends a packet that is longer than its record", link.number));
}

void HubDriver::receive(LinkEndpoint& link, u32 connection, const Packet& packet) {
  const std::pair place(link.number, connection);
  if (packet.type == kServiceDescriptor && packet.category == PacketCategory::report) {
    const auto service = Reader(packet.payload).read<ServiceDescriptor>();
    const std::string name = text_of(service.name);
    if (name == "qvra") link.packet_type_name = motion_packet_name;
    services_.try_emplace(place, session_, link, connection, name, +service.id);
    return;
  }
  services_.at(place).receive(packet);
}

bool HubDriver::has_service(std::string_view name) const {
  return std::ranges::any_of(services_, [name](auto& entry) { return entry.second.name == name; });
}

HubService& HubDriver::service(std::string_view name) {
  const auto found = std::ranges::find(services_, name, [](auto& entry) { return entry.second.name; });
  if (found == services_.end())
    throw std::runtime_error("the image has announced no service " + std::string(name));
  return found->second;
}

u32 HubDriver::open_link_count() const {
  return static_cast<u32>(std::ranges::count_if(links_, &LinkEndpoint::is_open));
}
void HubDriver::start() {
  for (LinkEndpoint& link : links_) link.start();
}
void HubDriver::stop() {
  for (LinkEndpoint& link : links_) (void)link.stop();
}

}  // namespace host
