#include "host/sense/sensing_host.h"

#include <algorithm>

#include "common/reader.h"
#include "host/text.h"
#include "sense/platform/dock/packet.h"
#include "soc/append.h"

namespace host {
namespace {
using soc::append;

std::vector<u8> to_vector(std::span<const std::byte> bytes) {
  const u8* const first = reinterpret_cast<const u8*>(bytes.data());
  return {first, first + bytes.size()};
}
std::string string_in_field(const auto& characters) {
  return {characters, strnlen(characters, sizeof characters)};
}

std::string describe_message_type(bool from_host, const HidHeader& header) {
  if (header.type == kHidReport) return "report";
  const bool is_set = header.type == kHidSet;
  if (from_host) return is_set ? "set" : "get";
  if (header.status == IoStatus::ok) return is_set ? "has set" : "returns";
  return print("refuses with %#x to %s", static_cast<u32>(header.status), is_set ? "set" : "get");
}
}  // namespace

SensingHost::SensingHost(Session& session, soc::Dock& dock) : session_(session), dock_(dock) {
  dock.on_data = [this] { session_.chip.core.schedule_after(Mailbox::kLatency, [this] { receive(); }); };
}

void SensingHost::send_packet(u8 type, u8 interface, u8 tag, const Bytes& payload, u32 damage) {
  Bytes packet;
  append(packet, DockHeader{.type = static_cast<DockPacketType>(type),
                            .length = static_cast<u16>(dock_padded_size(static_cast<u32>(payload.size()))),
                            .tag = tag,
                            .interface = interface});
  packet.insert(packet.end(), payload.begin(), payload.end());
  packet.resize(dock_padded_size(static_cast<u32>(packet.size())));
  DockChecksum sum;
  sum.add(packet);
  append(packet, sum.value() ^ damage);
  const bool waits = !outgoing_.empty();
  outgoing_.insert(outgoing_.end(), packet.begin(), packet.end());
  if (!waits) continue_sending();
}

// The firmware reads no further request while it answers one, so a request may have to wait for room.
void SensingHost::continue_sending() {
  constexpr soc::Time kPause = 100 * soc::kMicrosecond;
  const std::size_t sent = dock_.send(outgoing_);
  outgoing_.erase(outgoing_.begin(), outgoing_.begin() + static_cast<std::ptrdiff_t>(sent));
  if (!outgoing_.empty()) session_.chip.core.schedule_after(kPause, [this] { continue_sending(); });
}

SensingHost::Answer SensingHost::set(CommInterface interface, u8 report, Bytes data) {
  data.insert(data.begin(), report);
  return request(interface, kHidSet, data);
}

SensingHost::Answer SensingHost::request(CommInterface interface, HidMessageType type, const Bytes& report) {
  const HidHeader header{.type = type, .length = static_cast<u16>(report.size())};
  Bytes message;
  append(message, header);
  message.insert(message.end(), report.begin(), report.end());
  if (++last_tag_ == kIgnoredTag) ++last_tag_;
  const u8 tag = last_tag_;
  answers_.erase(tag);  // discards a late answer to an earlier packet with the same tag
  if (session_.on_statement) describe(true, interface, header, report);
  send_packet(kDockRequest, interface, tag, message);
  if (!session_.run_until([&] { return answers_.contains(tag); })) {
    const bool is_known = interface == kComm || devices.contains(interface);
    throw std::runtime_error("the sensing firmware does not answer a request to interface " +
                             std::to_string(interface) + " within a second" +
                             (is_known ? "" : ", because this device has not announced itself"));
  }
  return answers_.extract(tag).mapped();
}

IoStatus SensingHost::set_property(CommInterface interface, const std::string& name, const Bytes& value) {
  Bytes data{interface};
  append(data, devices.at(interface).properties.at(name));
  data.insert(data.end(), value.begin(), value.end());
  return set(kComm, kSetDeviceProperty, data).status;
}

IoStatus SensingHost::set_property(CommInterface interface, const std::string& name, u32 value) {
  Bytes bytes;
  append(bytes, value);
  return set_property(interface, name, bytes);
}

void SensingHost::sleep_for(soc::Time duration) {
  is_asleep_ = true;
  session_.chip.core.schedule_after(duration, [this] {
    is_asleep_ = false;
    receive();
  });
}

void SensingHost::reset_connection() {
  dock_.receive();
  outgoing_.clear();
  received_.clear();
  received_through_ring_.clear();
  ring_ = {};
  answers_.clear();
  devices.clear();
}

void SensingHost::receive() {
  if (is_asleep_) return;
  const Bytes bytes = dock_.receive();
  received_.insert(received_.end(), bytes.begin(), bytes.end());
  while (process_packet(received_)) {
  }
}

void SensingHost::receive_through_ring(u32 size) {
  ring_ = session_.memory.allocate(size);
  ring_.bytes = ring_.bytes.first(size);
  // The new ring repeats a packet that the previous one did not contain completely.
  received_through_ring_.clear();
  Bytes data(2);
  append(data, ring_.address);
  append(data, size);
  if (set(kComm, 0x91, data).status != IoStatus::ok)
    throw std::runtime_error("the sensing firmware refuses the ring of " + std::to_string(size) + " bytes");
}

// The ring begins with two indices, the firmware's and the host's, followed by the data.
void SensingHost::read_ring() {
  if (ring_.bytes.empty()) return;
  u32 indices[2];
  std::memcpy(indices, ring_.bytes.data(), sizeof indices);
  const auto data = ring_.bytes.subspan(sizeof indices);
  for (u32& read = indices[1]; read != indices[0]; read = static_cast<u32>((read + 1) % data.size()))
    received_through_ring_.push_back(static_cast<u8>(data[read]));
  std::memcpy(&ring_.bytes[sizeof(u32)], &indices[1], sizeof(u32));
  while (process_packet(received_through_ring_)) {
  }
}

bool SensingHost::process_packet(Bytes& received) {
  Reader reader(std::as_bytes(std::span(received)));
  const auto header = reader.read<DockHeader>();
  const auto payload = reader.read_bytes(header.length);
  const u32 checksum = reader.read<u32>();
  if (reader.failed()) return false;
  DockChecksum sum;
  sum.add(std::span(received).first(sizeof header + header.length));
  if (header.size != sizeof header || checksum != sum.value())
    throw std::runtime_error("the sensing firmware sends a damaged packet");

  if (header.type != kDockNotification) {
    Reader message(payload);
    const auto head = message.read<HidHeader>();
    Bytes report = to_vector(message.read_bytes(head.length));
    if (message.failed() || report.empty())
      throw std::runtime_error("the sensing firmware sends a packet without a complete report on interface " +
                               std::to_string(header.interface));
    if (session_.on_statement) describe(false, header.interface, head, report);
    if (header.type == kDockReport)
      handle_report(
          {session_.chip.core.now(), static_cast<CommInterface>(header.interface), std::move(report)});
    else if (header.tag != kIgnoredTag)
      answers_[header.tag] = {head.status, {report.begin() + 1, report.end()}};
  }
  received.erase(received.begin(), received.end() - static_cast<std::ptrdiff_t>(reader.remaining()));
  if (header.type == kDockNotification) read_ring();
  return true;
}

void SensingHost::describe(bool from_host, u8 interface, const HidHeader& header,
                           std::span<const u8> report) const {
  const auto device = devices.find(CommInterface{interface});
  const std::string place = device == devices.end() ? print("interface %u", interface) : device->second.name;
  const auto data = std::as_bytes(report.subspan(1));
  session_.on_statement({session_.chip.core.now(), from_host, place,
                         print("%s 0x%02x", describe_message_type(from_host, header).c_str(), report[0]) +
                             (data.empty() ? "" : ":" + hex_bytes(data))});
}

void SensingHost::handle_report(SensingReport report) {
  const auto begins_with = [&](std::initializer_list<u8> start) {
    return report.bytes.size() >= start.size() &&
           std::equal(start.begin(), start.end(), report.bytes.begin());
  };
  if (report.interface == kComm && begins_with({kAnnouncement})) add_device(report.bytes);
  if (report.interface == kComm && begins_with({0xA0, kTouch, 0xA7}) && reset_touch_controller)
    reset_touch_controller();
  reports.push_back(std::move(report));
  if (on_report) on_report(reports.back());
}

void SensingHost::add_device(Bytes announcement) {
  Reader reader(std::as_bytes(std::span(announcement)));
  const auto head = reader.read<AnnouncedDevice>();
  SensingDevice& device = devices[CommInterface{head.interface}] = {.name = string_in_field(head.name)};
  while (reader.remaining()) {
    const auto block = reader.read<DeviceAnnouncementBlock>();
    const auto bytes = reader.read_bytes(block.length);
    if (block.kind == DeviceAnnouncementBlock::descriptor) device.report_descriptor = to_vector(bytes);
    if (block.kind != DeviceAnnouncementBlock::properties) continue;
    for (Reader properties(bytes); properties.remaining() && !properties.failed();) {
      const auto property = properties.read<hid_prop>();
      device.properties[string_in_field(property.name)] = property.id;
    }
  }
  if (reader.failed())
    throw std::runtime_error("the sensing firmware announces a device with incomplete data");
}

}  // namespace host
