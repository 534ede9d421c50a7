// A message to a service, from the host or from another service.
#pragma once
#include "common/bytes.h"
#include "common/io_status.h"
#include "common/link/packet.h"
#include "common/writer.h"
#include "hub/framework/services/protocol.h"

using Bytes = std::span<const std::byte>;

// Who asks: the host's endpoint or another service. Sensors keep the wishes of each.
using Client = const void*;

// Codes of packets that other processors than the host send, and that are no commands; `packet` tells more.
enum PeerMessage : u32 { kRecord = 267, kReport = 274, kResponse = 275 };

// It is completed exactly once: when `handleMessage` returns, or later, from any thread. Until then its data stay.
struct HMX_command {
  u32 code;
  Bytes data;
  Writer reply;
  Client client;
  void (*completion)(HMX_command& command, IoStatus status);  // null once it is completed
  void* context;
  const Packet& packet;  // that it has come in
};

// The answer is what stands in `reply`, if the status is ok.
void HMX_command_complete(HMX_command& command, IoStatus status);
// With an answer that stands elsewhere. What finds no room in the reply is left out.
void HMX_command_complete_buffer(HMX_command& command, IoStatus status, Bytes answer);
