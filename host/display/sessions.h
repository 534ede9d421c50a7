// The host's driver for the services of the display image: the sessions of an endpoint by name, and the properties of
// the service behind each.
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

using DisplayBytes = std::span<const std::byte>;
inline DisplayBytes display_bytes(std::string_view text) { return std::as_bytes(std::span(text)); }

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

  // They run the machine until the answer is there.
  DisplayAnswer command(u16 type, DisplayBytes data = {}, u32 response_size = 0) const;
  DisplayAnswer long_command(u16 type, DisplayBytes data,
                             u32 longest_answer) const;  // through memory of the host
  Property property(std::string_view name) const;        // throws if there is none that can be told
  Property ask(u16 type, DisplayBytes data = {}) const;  // a command that is answered by an object
  IoStatus set(std::string_view name, DisplayBytes data) const;
  // A command whose answer is asked for later, by this number.
  u16 begin_command(u16 type, DisplayBytes data = {}, u32 response_size = 0) const;
  void report(u16 type, DisplayBytes data) const;

  const std::string name;
  const Property properties;  // of the session itself
  const u32 interface;
  mutable std::vector<DisplayReport> reports;

 private:
  DisplaySessions& sessions_;
};

class DisplaySessions {
 public:
  DisplaySessions(Session& session, u32 endpoint);
  DisplaySessions(const DisplaySessions&) = delete;

  void connect();  // also after the host has forgotten all
  void disconnect();
  bool is_connected() const { return link.state() == LinkConversation::started; }
  const DisplaySession& operator[](std::string_view name);  // waits until the image has told of it
  bool has(std::string_view name) const { return find(name); }
  const std::map<u32, DisplaySession>& all() const { return sessions_; }  // by interface

  u16 send(u32 interface, Packet packet);  // gives its number
  DisplayAnswer await(u16 number);

  Session& session;
  LinkEndpoint link;
  std::map<u16, DisplayAnswer> answers;  // not yet asked for, by number
  std::function<void(const Packet&)> on_answer;
  // Answers a command of the image.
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
