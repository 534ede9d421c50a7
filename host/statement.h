// Descriptions of the packets and calls that image and host exchange in shared memory; mailbox words only announce
// them. Drivers pass them to Session::on_statement if that is set.
#pragma once
#include <span>
#include <string>

#include "common/link/packet.h"
#include "soc/core/time.h"

namespace host {

struct TranscriptEntry {
  soc::Time time;
  bool from_host;
  std::string place;  // the endpoint, and the sender or receiver there
  std::string text;
};
std::string to_text(const TranscriptEntry& statement);

// Returns the packet's number, kind and content as text. `type` describes the packet's type in words; if it is empty,
// the text omits the type.
std::string describe(const Packet& packet, const std::string& type);
std::string hex_bytes(std::span<const std::byte> bytes);  // returns the first 32 bytes in hexadecimal

}  // namespace host
