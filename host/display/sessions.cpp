#include "host/display/sessions.h"

#include <algorithm>

#include "common/reader.h"
#include "host/text.h"
#include "kit/endpoints/packet_types.h"

namespace host {
namespace {
// Returns a description of the packet's type for logs, with the name of the property that a command gets or sets. A
// command's payload begins with an unused word, which is skipped.
std::string packet_type_name(const Packet& packet) {
  if (packet.category == PacketCategory::report) switch (packet.type) {
      case kPacketSessionPublished: return "there is a session";
      case kPacketSessionTerminated: return "the session is gone";
      default: return "";
    }
  if (packet.category != PacketCategory::command) return "";
  const auto payload = packet.payload.subspan(std::min(sizeof(u32), packet.payload.size()));
  switch (packet.type) {
    case kPacketSessionOpened: return "opened";
    case kPacketSessionClosed: return "closed";
    case kGetNumberedProperty: return "get by number";
    case kSetNumberedProperty: return "set by number";
    case kGetNamedProperty:
    case kGetPropertyObject: return "get \"" + text_of(payload) + '"';
    case kSetNamedProperty:
    case kSetPropertyObject: {
      Reader reader(payload);
      const u32 length = reader.read<u32>();
      return "set \"" + text_of(reader.read_bytes(std::min<std::size_t>(length, reader.remaining()))) + '"';
    }
    default: return "";
  }
}
}  // namespace

DisplaySessions::DisplaySessions(Session& session, u32 number)
    : session(session), link(session, number, {}, {.tag = kDisplayTag}) {
  link.on_record = [this](const RingRecord& record) { receive(record); };
  link.interface_name = [this](u32 interface) {
    const auto known = sessions_.find(interface);
    const std::string place = print("%u/%#x", link.number, interface);
    return known == sessions_.end() ? place : known->second.name + ' ' + place;
  };
  link.packet_type_name = packet_type_name;
}

void DisplaySessions::connect() {
  sessions_.clear();
  link.begin();
  if (!session.run_until([this] { return is_connected(); }))
    throw std::runtime_error(print("the display does not open endpoint %u within a second", link.number));
}

void DisplaySessions::disconnect() {
  link.shut_down();
  if (!session.run_until([this] { return link.activity() == LinkActivity::shut_down; }))
    throw std::runtime_error(print("the display does not close endpoint %u within a second", link.number));
  sessions_.clear();
}

void DisplaySessions::receive(const RingRecord& record) {
  for (PacketReader packets(record.payload); const auto packet = packets.next();)
    receive(record.interface, *packet);
}

void DisplaySessions::receive(u32 interface, const Packet& packet) {
  const DisplayMessageBytes payload = packet.payload;
  const auto all = [](DisplayMessageBytes bytes) {
    return std::vector<std::byte>(bytes.begin(), bytes.end());
  };
  if (packet.category == PacketCategory::response) {
    if (on_answer) return on_answer(packet);
    Reader reader(payload);
    const auto status = reader.read<IoStatus>();
    if (!answers.try_emplace(packet.sequence, status, all(reader.read_bytes(reader.remaining()))).second)
      throw std::runtime_error(print("the display answers command %u twice", packet.sequence));
    return;
  }
  if (packet.category != PacketCategory::report) return answer(interface, packet);
  if (packet.type == kPacketSessionPublished && payload.size() >= kPublishedNameSize) {
    const DisplayMessageBytes more = payload.subspan(kPublishedNameSize);
    sessions_.try_emplace(interface, *this, interface, text_of(payload.first(kPublishedNameSize)),
                          more.empty() ? Property{kPropertyDictionary} : read_property(more));
  } else if (packet.type == kPacketSessionTerminated) {
    if (!sessions_.erase(interface))
      throw std::runtime_error(print("the display ends session %u, which does not exist", interface));
  } else if (const auto known = sessions_.find(interface); known != sessions_.end()) {
    known->second.reports.push_back({packet.type, packet.time, all(payload)});
  }
}

// Answers a command of the image. If the command has buffers, its data are in one buffer, and the answer is written to
// the other one.
void DisplaySessions::answer(u32 interface, const Packet& packet) {
  Packet command = packet;
  command.payload = packet.payload.subspan(sizeof(u32));
  const bool has_buffers = packet.category == PacketCategory::command_with_buffers;
  const auto locations =
      has_buffers ? Reader(command.payload).read<OutOfLineBufferLocations>() : OutOfLineBufferLocations{};
  if (locations.output_size)
    command.payload = session.memory.at(locations.output, locations.output_size).bytes;
  DisplayAnswer answer =
      on_command ? on_command(interface, command) : DisplayAnswer{IoStatus::unsupported, {}};
  Packet response{.category = PacketCategory::response, .type = packet.type, .sequence = packet.sequence};
  if (locations.input_size) {
    std::ranges::copy(answer.data, session.memory.at(locations.input, locations.input_size).bytes.begin());
    response.response_size = static_cast<u32>(answer.data.size());
    answer.data.clear();
  }
  const auto status = bytes_of(answer.status);
  answer.data.insert(answer.data.begin(), status.begin(), status.end());
  response.payload = answer.data;
  send(interface, response);
}

const DisplaySession* DisplaySessions::find(std::string_view name) const {
  const auto found = std::ranges::find(sessions_, name, [](auto& entry) { return entry.second.name; });
  return found == sessions_.end() ? nullptr : &found->second;
}

const DisplaySession& DisplaySessions::operator[](std::string_view name) {
  if (!session.run_until([&] { return has_session(name); }))
    throw std::runtime_error(
        print("the display offers no session \"%s\" on endpoint %u", std::string(name).c_str(), link.number));
  return *find(name);
}

u16 DisplaySessions::send(u32 interface, Packet packet) {
  if (packet.category != PacketCategory::response) packet.sequence = ++commands_;
  const PacketHeaders headers(packet, packet.payload.size(), ++messages_, 0, PacketVersion::display);
  const std::array parts{headers.bytes(), packet.payload};
  const auto is_sent = [&] { return link.send(parts, interface) == RingStatus::written; };
  if (!is_sent() && !session.run_until(is_sent))
    throw std::runtime_error(
        print("the ring of endpoint %u remains full: the display does not read it", link.number));
  return packet.sequence;
}

DisplayAnswer DisplaySessions::await_answer(u16 number) {
  if (!session.run_until([&] { return answers.contains(number); }))
    throw std::runtime_error(
        print("endpoint %u does not answer command %u within a second", link.number, number));
  return std::move(answers.extract(number).mapped());
}

namespace {
std::vector<std::byte> command_payload(DisplayMessageBytes start, DisplayMessageBytes data = {}) {
  std::vector<std::byte> payload(sizeof(u32));  // the first word is unused
  payload.insert(payload.end(), start.begin(), start.end());
  payload.insert(payload.end(), data.begin(), data.end());
  return payload;
}
}  // namespace

u16 DisplaySession::begin_command(u16 type, DisplayMessageBytes data, u32 response_size) const {
  const auto payload = command_payload(data);
  return sessions_.send(interface, {.category = PacketCategory::command,
                                    .type = type,
                                    .response_size = response_size,
                                    .payload = payload});
}

DisplayAnswer DisplaySession::command(u16 type, DisplayMessageBytes data, u32 response_size) const {
  return sessions_.await_answer(begin_command(type, data, response_size));
}

DisplayAnswer DisplaySession::send_command_with_large_answer(u16 type, DisplayMessageBytes data,
                                                             u32 max_answer_size) const {
  SharedMemory& memory = sessions_.session.memory;
  const Buffer input = memory.allocate(std::max<u64>(data.size(), 1)),
               output = memory.allocate(max_answer_size);
  std::ranges::copy(data, input.bytes.begin());
  const OutOfLineBufferLocations locations{.output = output.address,
                                           .input = input.address,
                                           .output_size = max_answer_size,
                                           .input_size = static_cast<u32>(data.size())};
  const auto payload = command_payload(bytes_of(locations));
  DisplayAnswer answer = sessions_.await_answer(sessions_.send(
      interface, {.category = PacketCategory::command_with_buffers, .type = type, .payload = payload}));
  const auto written = output.bytes.first(Reader(answer.data).read<OutOfLineBufferLocations>().output_size);
  answer.data.assign(written.begin(), written.end());
  memory.release(input);
  memory.release(output);
  return answer;
}

Property DisplaySession::get_object(u16 type, DisplayMessageBytes data) const {
  constexpr u32 kRoom = 256 << 10;
  const DisplayAnswer answer = send_command_with_large_answer(type, data, kRoom);
  if (answer.status != IoStatus::ok)
    throw std::runtime_error(
        print("%s refuses command %u with status %#x", name.c_str(), type, static_cast<u32>(answer.status)));
  return read_property(answer.data);
}

Property DisplaySession::property(std::string_view key) const {
  return get_object(kGetPropertyObject, to_display_bytes(key));
}

IoStatus DisplaySession::set(std::string_view key, DisplayMessageBytes data) const {
  const u32 length = static_cast<u32>(key.size());
  std::vector<std::byte> payload;
  for (const DisplayMessageBytes part : {bytes_of(length), to_display_bytes(key), data})
    payload.insert(payload.end(), part.begin(), part.end());
  return command(kSetNamedProperty, payload).status;
}

void DisplaySession::report(u16 type, DisplayMessageBytes data) const {
  sessions_.send(interface, {.category = PacketCategory::report, .type = type, .payload = data});
}

}  // namespace host
