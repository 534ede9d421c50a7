// Simulates the system management controller for the always-on processor: stores values by keys, and sends reports.
// Both sides share rings in host memory and notify each other with interrupts.
#pragma once
#include "common/link/iop_ringbuffer.h"
#include "common/link/packet.h"
#include "host/hub/driver.h"
#include "hub/links/system_controller/protocol.h"
#include "soc/storage.h"

namespace host {

class SystemController {
 public:
  SystemController(Session& session, HubDriver& driver);

  // Asks the image to connect to the controller. The controller then reports that it is ready.
  IoStatus connect();
  void report(ControllerPacket type, std::span<const std::byte> payload = {});

  std::map<u32, HubMessageData> keys;  // values by key; requests for keys that are not in this map fail
  std::function<void(u32 key)> on_write;
  std::vector<u32> requested_keys;  // in order
  soc::Time delay = 0;              // delay of the controller's answers
  u32 lost_requests = 0;            // number of upcoming requests to ignore
  u32 acknowledged = 0;             // number of reports acknowledged by the image

 private:
  struct Doorbell : soc::RegisterStorage {
    explicit Doorbell(SystemController& controller) : controller(controller) {}
    void write(u64 offset, int width, u64 value) override;
    SystemController& controller;
  };

  void read_packets();
  void handle_packet(const Packet& packet);
  void send(const Packet& packet, std::span<const std::byte> payload);

  Session& session_;
  HubDriver& driver_;
  Doorbell doorbell_{*this};
  iop_ringbuffer transmit_, receive_;
  u32 interface_ = 0;
  u16 messages_ = 0;
};

}  // namespace host
