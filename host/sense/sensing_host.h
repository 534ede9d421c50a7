// The host's driver of the sensing firmware: lists the announced devices, gets and sets their reports, and stores the
// reports that they send by themselves.
//
//   session.run_until([&] { return host.devices.contains(kOptical) && host.devices.contains(kTelurix); });
//   host.on_report = [](const host::SensingReport& report) { ... };
//   host.set(kComm, kSetWakeMode, {kWakeByNotification});
//   host.set_property(kOptical, "board-rev", u32{7});
//   host.trigger(kOptical);
//   session.run_for(50 * soc::kMillisecond);
//   host.set(kTelurix, kDeviceModeReportId, {kContinuousMode});
//
// sense/platform/interfaces/hid_message.h describes these steps.
#pragma once
#include <cstring>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "host/session.h"
#include "sense/platform/interfaces/hid_message.h"
#include "soc/sense/dock.h"

namespace host {

struct SensingReport {
  soc::Time time;
  CommInterface interface;
  std::vector<u8> bytes;  // begins with the report's number
};

// Reads a value from a report or an answer. Throws if the data are too short.
template <typename T>
T value_at(const std::vector<u8>& bytes, std::size_t offset) {
  T value;
  const u8* const last = &bytes.at(offset + sizeof value - 1);
  std::memcpy(&value, last + 1 - sizeof value, sizeof value);
  return value;
}

// Returns the report as a structure of the protocol. Returns nothing if it is another report or has another length.
template <typename Report>
std::optional<Report> decode_report(const SensingReport& report, CommInterface interface,
                                    u8 id = Report{}.id) {
  Report value;
  if (report.interface != interface || report.bytes.size() != sizeof value || report.bytes[0] != id)
    return std::nullopt;
  std::memcpy(&value, report.bytes.data(), sizeof value);
  return value;
}

struct SensingDevice {
  std::string name;
  std::vector<u8> report_descriptor;
  std::map<std::string, u16> properties;
};

class SensingHost {
 public:
  SensingHost(Session& session, soc::Dock& dock);
  SensingHost(const SensingHost&) = delete;

  using Bytes = std::vector<u8>;
  struct Answer {
    IoStatus status;
    Bytes data;  // without the report's number
    bool operator==(const Answer&) const = default;
  };
  Answer get(CommInterface interface, u8 report) { return request(interface, kHidGet, {report}); }
  Answer set(CommInterface interface, u8 report, Bytes data);
  Answer request(CommInterface interface, HidMessageType type, const Bytes& report);

  IoStatus set_property(CommInterface interface, const std::string& name, const Bytes& value);
  IoStatus set_property(CommInterface interface, const std::string& name, u32 value);
  IoStatus trigger(CommInterface interface) { return set(kComm, kStartDevice, {interface}).status; }

  // From now on, packets arrive through a ring in host memory, which the host reads when the firmware notifies it.
  void receive_through_ring(u32 size);
  void sleep_for(soc::Time duration);  // reads nothing during this time
  void reset_connection();             // resets this object for firmware that is started again

  std::map<CommInterface, SensingDevice> devices;  // the announced devices
  std::vector<SensingReport> reports;
  std::function<void(const SensingReport& report)> on_report;
  // Called when the firmware requests a reset of the touch controller, since only the host can do that.
  std::function<void()> reset_touch_controller;

  // Sends any packet, even an invalid one. `damage` changes bits of its checksum. The host drops answers with the tag
  // kIgnoredTag.
  static constexpr u8 kIgnoredTag = 0;
  void send_packet(u8 type, u8 interface, u8 tag, const Bytes& payload, u32 damage = 0);

 private:
  void continue_sending();
  void receive();
  void read_ring();
  bool process_packet(Bytes& received);
  // Adds a request, its answer or a report to the transcript. `report` begins with the report's number.
  void describe(bool from_host, u8 interface, const HidHeader& header, std::span<const u8> report) const;
  void handle_report(SensingReport report);
  void add_device(Bytes announcement);

  Session& session_;
  soc::Dock& dock_;
  Bytes outgoing_;  // data for which the dock had no room yet
  Bytes received_, received_through_ring_;
  Buffer ring_;
  std::map<u8, Answer> answers_;  // by tag
  u8 last_tag_ = 0;
  bool is_asleep_ = false;
};

}  // namespace host
