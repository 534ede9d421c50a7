// A message to a service, from the host or from another service.
#pragma once
#include "common/io_status.h"
#include "common/link/packet.h"
#include "common/writer.h"

using Bytes = std::span<const std::byte>;

template <typename T>
Bytes bytes_of(const T& value) {
  return std::as_bytes(std::span(&value, 1));
}
template <typename T>
std::span<std::byte> writable_bytes_of(T& value) {
  return std::as_writable_bytes(std::span(&value, 1));
}

// Who asks: the host's endpoint or another service. Sensors keep the wishes of each.
using Client = const void*;

enum ServiceCommand : u32 {  // the others are the services' own
  kGetReportDescriptor = 1,
  kSetProperty = 4,  // u32 key, data
  kGetReport = 6,
  kSetReport = 7,
  kGetProperty = 10,        // u32 key
  kSetPropertyByName = 16,  // u64 client, u32 length of the name, name, data
  kGetPropertyByName = 17,  // u64 client, name
  kClientOpen = 25,
  kClientClose = 26,

  // Of packets that other processors than the host send, and that are no commands; `packet` tells more.
  kRecord = 267,
  kReport = 274,
  kResponse = 275,
};

// It is completed exactly once: when `handleMessage` returns, or later, from any thread. Until then its data stay.
struct HMX_command {
  u32 code;
  Bytes data;
  Writer reply;
  Client client;
  void (*completion)(HMX_command& command, IoStatus status);  // null once it is completed
  void* context;
  const Packet* packet = nullptr;
};

// The answer is what stands in `reply`, if the status is ok.
void HMX_command_complete(HMX_command& command, IoStatus status);
