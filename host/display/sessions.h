// Simulates the host's driver for the services of the display image. It finds the sessions of an endpoint by name, and
// accesses the properties of the services.
//
//   machine.system.connect();
//   machine.system["system"].property("name").text
#pragma once
#include <map>

#include "common/bytes.h"
#include "common/io_status.h"
#include "common/link/packet.h"
#include "host/display/property.h"
#include "host/link_endpoint.h"
#include "kit/endpoints/commands.h"

namespace host {

using DisplayMessageBytes = std::span<const std::byte>;
inline DisplayMessageBytes to_display_bytes(std::string_view text) { return std::as_bytes(std::span(text)); }

struct DisplayAnswer {
  IoStatus status;
  std::vector<std::byte> data;
};

struct DisplayReport {
  u16 type;
  u64 time;
  std::vector<std::byte> data;
};

class DisplaySessions;

class DisplaySession {
 public:
  DisplaySession(DisplaySessions& sessions, u32 interface, std::string name, Property properties)
      : name(std::move(name)), properties(std::move(properties)), interface(interface), sessions_(sessions) {}

  // These functions run the machine until the answer has arrived.
  DisplayAnswer command(u16 type, DisplayMessageBytes data = {}, u32 response_size = 0) const;
  DisplayAnswer send_command_with_large_answer(
      u16 type, DisplayMessageBytes data,
      u32 max_answer_size) const;                  // transfers data and answer through host memory
  Property property(std::string_view name) const;  // throws if there is no such property or it cannot be read
  Property get_object(u16 type,
                      DisplayMessageBytes data = {}) const;  // sends a command that returns an object
  IoStatus set(std::string_view name, DisplayMessageBytes data) const;
  // Sends a command without waiting for its answer. Returns the command's number, for DisplaySessions::await_answer().
  u16 begin_command(u16 type, DisplayMessageBytes data = {}, u32 response_size = 0) const;
  void report(u16 type, DisplayMessageBytes data) const;

  const std::string name;
  const Property properties;  // the properties with which the session was announced, not those of its service
  const u32 interface;
  mutable std::vector<DisplayReport> reports;

 private:
  DisplaySessions& sessions_;
};

class DisplaySessions {
 public:
  DisplaySessions(Session& session, u32 endpoint);
  DisplaySessions(const DisplaySessions&) = delete;

  void connect();  // may be called again, for example after a restart of the host
  void disconnect();
  bool is_connected() const { return link.state() == LinkConversation::started; }
  const DisplaySession& operator[](std::string_view name);  // waits until the image offers the session
  bool has_session(std::string_view name) const { return find(name); }
  const std::map<u32, DisplaySession>& all() const { return sessions_; }  // sessions by interface number

  u16 send(u32 interface, Packet packet);  // returns the number of the packet, for `await_answer`
  DisplayAnswer await_answer(u16 number);

  Session& session;
  LinkEndpoint link;
  std::map<u16, DisplayAnswer> answers;  // answers that `await_answer` has not returned yet, by packet number
  std::function<void(const Packet&)> on_answer;
  // Called to answer a command of the image.
  std::function<DisplayAnswer(u32 interface, const Packet&)> on_command;

 private:
  void receive(const RingRecord& record);
  void receive(u32 interface, const Packet& packet);
  void answer(u32 interface, const Packet& packet);
  const DisplaySession* find(std::string_view name) const;

  std::map<u32, DisplaySession> sessions_;
  u16 commands_ = 0, messages_ = 0;
};

}  // namespace host
