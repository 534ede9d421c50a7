// Format of the packets on the dock channel in both directions: a header, a payload of whole words, and a checksum of
// both. The firmware answers requests in their order. If a packet is damaged, the firmware stops. It does not answer
// packets with an unknown type or interface.
#pragma once
#include <cstring>
#include <span>

#include "common/types.h"

enum DockPacketType : u8 {
  kDockNotification = 0,  // without payload: there is data to fetch
  kDockRequest = 0x11,    // a request of the host, or the reply to it
  kDockReport = 0x12,     // a report of the firmware
};

struct DockHeader {
  u8 size = sizeof(DockHeader);
  DockPacketType type;
  u16 length;  // length of the payload with its padding, a multiple of kDockAlignment
  u8 tag;      // replies repeat the request's tag; reports contain a counter
  u8 interface;
  u8 echo = 0;  // replies repeat the request's value
  u8 reserved = 0;
};
static_assert(sizeof(DockHeader) == 8);

constexpr u32 kDockAlignment = 4, kMaxDockRequestSize = 1688;  // sizes of the payload in bytes
constexpr u32 dock_padded_size(u32 size) { return (size + kDockAlignment - 1) & ~(kDockAlignment - 1); }

// The checksum of a packet. It only includes whole words.
class DockChecksum {
 public:
  void add(std::span<const u8> bytes) {
    for (; bytes.size() >= sizeof(u32); bytes = bytes.subspan(sizeof(u32))) {
      u32 word;
      std::memcpy(&word, bytes.data(), sizeof word);
      sum_ += word;
    }
  }
  u32 value() const { return ~sum_; }

 private:
  u32 sum_ = 0;
};
