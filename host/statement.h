// What image and host say to each other through memory that they share, packets and calls: the mailbox's words only tell
// that there is something. Drivers hand it over while somebody listens (Session::on_statement).
#pragma once
#include <span>
#include <string>

#include "common/link/packet.h"
#include "soc/core/time.h"

namespace host {

struct Statement {
  soc::Time time;
  bool from_host;
  std::string place;  // the endpoint, and who speaks there
  std::string text;
};
std::string to_text(const Statement& statement);

// Its number, what it is, and its content; `type` says in words what the number of its type means, and may be empty.
std::string describe(const Packet& packet, const std::string& type);
std::string digits(std::span<const std::byte> bytes);  // the first ones, if there are many

}  // namespace host
