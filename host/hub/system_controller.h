// The system's management controller, as the always-on processor knows it: keys that can be read and written, and reports
// of its own. The two share rings in the host's memory, and interrupt each other.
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

  // The host connects the two, and the controller says that it is ready.
  IoStatus connect();
  void report(ControllerPacket type, std::span<const std::byte> payload = {});

  std::map<u32, HubBytes> keys;  // others are answered with a failure
  std::function<void(u32 key)> on_write;
  std::vector<u32> asked;  // keys, in order
  soc::Time delay = 0;     // of its answers
  u32 lost_requests = 0;   // so many of the next ones
  u32 acknowledged = 0;    // reports

 private:
  struct Doorbell : soc::Storage {
    explicit Doorbell(SystemController& controller) : controller(controller) {}
    void write(u64 offset, int width, u64 value) override;
    SystemController& controller;
  };

  void serve();
  void take(const Packet& packet);
  void send(const Packet& packet, std::span<const std::byte> payload);

  Session& session_;
  HubDriver& driver_;
  Doorbell doorbell_{*this};
  iop_ringbuffer transmit_, receive_;
  u32 interface_ = 0;
  u16 messages_ = 0;
};

}  // namespace host
