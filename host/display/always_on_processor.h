// Simulates the always-on processor for tests of the display image. It offers sessions, answers commands and reports
// the ambient light.
//
//   host::AlwaysOnPeer processor(machine);  // before the image boots
//   machine.boot();
//   processor.begin();
//   processor.send_ambient_light(530);
#pragma once
#include "host/display/machine.h"

namespace host {

class AlwaysOnPeer {
 public:
  explicit AlwaysOnPeer(DisplayMachine& display);

  void begin();  // starts or restarts the link
  void publish_service(std::string_view name, u32 interface);
  void send_ambient_light(u16 lux);
  void send_command(u16 type, u32 interface);  // without data

  std::vector<u16> commands, reports;  // types of all commands and reports received from the display

 private:
  void receive(const RingRecord& record);
  void send(const Packet& packet, u32 interface);

  Session& session_;
  const Buffer memory_;  // contains the rings of the link
  Mailbox mailbox_;
  LinkEndpoint link_;
  bool has_light_ = false;
};

}  // namespace host
