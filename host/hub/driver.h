// The host's driver for the services of the always-on image. Services announce themselves while the image starts, and
// are then accessed by name:
//
//   auto& accelerometer = machine.driver.service("accel");
//   accelerometer.on_report = [](const HubReport& report) { ... };
//   accelerometer.set(kReportInterval, u32{10'000});
//
// hub/framework/services/protocol.h defines the commands that all services support.
#pragma once
#include <deque>
#include <map>

#include "common/bytes.h"
#include "common/io_status.h"
#include "common/link/packet.h"
#include "host/link_endpoint.h"
#include "hub/framework/services/protocol.h"

namespace host {

using HubMessageData = std::vector<std::byte>;
template <typename... Parts>
HubMessageData join(Parts... parts) {
  HubMessageData bytes;
  (bytes.insert(bytes.end(), parts.begin(), parts.end()), ...);
  return bytes;
}

struct HubReport {
  u16 type;
  u16 sequence;
  u64 time;  // in microseconds
  HubMessageData data;
  u16 flags;

  bool has_woken_host() const { return flags & kHostWokenFlag; }
};

struct HubAnswer {
  IoStatus status;
  HubMessageData data;
};

class HubService {
 public:
  HubService(Session& session, LinkEndpoint& link, u32 connection, std::string name, u32 id)
      : name(std::move(name)), id(id), session_(session), link_(link), connection_(connection) {}
  HubService(const HubService&) = delete;

  // These functions run the machine until the answer has arrived.
  HubAnswer command(u32 code, std::span<const std::byte> data = {});
  HubAnswer get(u32 key);
  IoStatus set(u32 key, std::span<const std::byte> data);
  template <typename T>  // sends the bytes of the value; types that convert to a span use the overload above
  requires(std::is_trivially_copyable_v<T> &&
           !std::is_convertible_v<const T&, std::span<const std::byte>>) IoStatus
      set(u32 key, const T& value) {
    return set(key, bytes_of(value));
  }
  // This variant is for data or answers that are too long for a packet.
  HubAnswer command(u32 code, std::span<const std::byte> data, u32 max_answer_size);

  // Sends a command without waiting, and returns its tag. The answer will have the same tag.
  u16 send(u32 code, std::span<const std::byte> data = {});

  void receive(const Packet& packet);

  std::vector<HubReport> reports;
  std::function<void(const HubReport&)> on_report;  // if set, reports are not stored in `reports`
  std::map<u16, HubAnswer> answers;                 // answers for which no function has waited, by tag

  const std::string name;
  const u32 id;

 private:
  u16 send(PacketCategory category, u32 code, std::span<const std::byte> payload);
  HubAnswer wait_for_answer(u16 tag);

  Session& session_;
  LinkEndpoint& link_;
  const u32 connection_;
  u16 tag_ = 0;
};

class HubDriver {
 public:
  explicit HubDriver(Session& session);
  HubDriver(const HubDriver&) = delete;

  HubService& service(std::string_view name);  // throws if the image has no such service
  bool has_service(std::string_view name) const;
  const auto& services() const { return services_; }
  LinkEndpoint& link(u32 endpoint) { return links_[endpoint - kFirstEndpoint]; }
  u32 open_link_count() const;

  // These functions notify the services that their host is awake or goes to sleep, without waiting for their answers.
  // While the host sleeps, the services store or drop their reports. The host receives the stored reports when it
  // wakes.
  void start();
  void stop();

 private:
  static constexpr u32 kFirstEndpoint = 32, kEndpointCount = 26;

  void receive(LinkEndpoint& link, const RingRecord& record);
  void receive(LinkEndpoint& link, u32 connection, const Packet& packet);

  Session& session_;
  std::deque<LinkEndpoint> links_;
  std::map<std::pair<u32, u32>, HubService> services_;  // indexed by endpoint and connection
};

}  // namespace host
