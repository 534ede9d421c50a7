// Describes the messages between an image and its host in plain words.
#pragma once
#include <functional>
#include <map>
#include <string>

#include "host/mailbox.h"

namespace host {

// Describes the messages of one endpoint.
struct ProtocolDescription {
  std::string endpoint;  // the endpoint's name
  std::function<std::string(bool from_host, u64 word)> describe;
  bool announces_records = false;  // the words only announce packets or calls in shared memory
};
using ProtocolDescriptions = std::map<u32, ProtocolDescription>;  // by endpoint number
extern const ProtocolDescriptions kKernelProtocols;

std::string endpoint_name(u32 endpoint, const ProtocolDescriptions& protocols = kKernelProtocols);
std::string power_state_name(u32 state);

// Describes a message, or returns its value in hexadecimal if the endpoint is unknown.
std::string describe(bool from_host, u32 endpoint, u64 word,
                     const ProtocolDescriptions& protocols = kKernelProtocols);
// Returns a line with time, direction, endpoint and description.
std::string to_text(const MailboxTransfer& traffic, const ProtocolDescriptions& protocols = kKernelProtocols);

}  // namespace host
