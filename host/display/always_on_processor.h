// The always-on processor as the display's coprocessor knows it: it offers sessions, answers commands, and tells how light
// it is around the watch.
//
//   host::AlwaysOnPeer processor(machine);  // before the image boots
//   machine.boot();
//   processor.begin();
//   processor.tell_light(530);
#pragma once
#include "host/display/machine.h"

namespace host {

class AlwaysOnPeer {
 public:
  explicit AlwaysOnPeer(DisplayMachine& display);

  void begin();  // the conversation; at any time
  void offer(std::string_view name, u32 interface);
  void tell_light(u16 lux);

  std::vector<u16> commands;  // that the display has sent, by their types

 private:
  void receive(const RingRecord& record);
  void send(const Packet& packet, u32 interface);

  Session& session_;
  const Buffer memory_;  // in which it lays out the rings
  Mailbox mailbox_;
  LinkEndpoint link_;
  bool has_light_ = false;
};

}  // namespace host
