// A command to a service, from the host or from another service.
#pragma once
#include "common/bytes.h"
#include "common/io_status.h"
#include "common/link/packet.h"
#include "common/writer.h"
#include "hub/framework/services/protocol.h"

using Bytes = std::span<const std::byte>;

// Identifies the client of a request: the host's endpoint, or another service. Sensors store a separate request for
// each client.
using Client = const void*;

// Services also receive messages of other processors that are not commands, in the form of an HMX_command. Its `code`
// then has one of these values, and its `packet` contains the message.
enum PeerMessage : u32 { kPeerRecord = 267, kPeerReport = 274, kPeerResponse = 275 };

// A command must be completed exactly once: at the end of `handleMessage`, or later from any thread. Until then its
// data stays valid.
struct HMX_command {
  u32 code;
  Bytes data;
  Writer reply;
  Client client;
  void (*completion)(HMX_command& command, IoStatus status);  // null after the command has been completed
  void* context;
  const Packet& packet;  // the packet that contained the command
};

// Completes a command. If the status is ok, the content of `reply` is the answer.
void HMX_command_complete(HMX_command& command, IoStatus status);
// Completes a command whose answer is in another buffer. If the answer does not fit into `reply`, it is truncated.
void HMX_command_complete_buffer(HMX_command& command, IoStatus status, Bytes answer);
