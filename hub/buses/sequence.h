// A transfer with a chip, independent of the bus. Each item is the address of a register, or data that is read from or
// written to this register.
//
//   const HMXSequenceItem drain[] = {set_read_address(0x5A), read_bytes(320)};
#pragma once
#include "hub/framework/services/command.h"

struct HMXSequenceItem {
  enum Opcode : u8 {
    kRead = 1,
    kWrite = 2,
    kSetReadAddress = 3,
    kSetWriteAddress = 4,
    kNoOperation = 5,
    kNoOperation2 = 6,
    kOpcodeCount
  };

  u64 data;  // the value to write, or the address of the values
  u16 length;
  u8 opcode;
  u8 flags;  // bit 0: `data` is the value itself

  u32 address() const { return flags & 1 ? static_cast<u32>(data) : *reinterpret_cast<const u32*>(data); }
  Bytes bytes() const {
    return {flags & 1 ? reinterpret_cast<const std::byte*>(&data) : reinterpret_cast<const std::byte*>(data),
            length};
  }
};
using HMXSequence = std::span<const HMXSequenceItem>;

constexpr u8 kInlineDataMarker = 0xFF;
constexpr HMXSequenceItem set_read_address(u32 number) {
  return {number, 0, HMXSequenceItem::kSetReadAddress, kInlineDataMarker};
}
constexpr HMXSequenceItem set_write_address(u32 number) {
  return {number, 0, HMXSequenceItem::kSetWriteAddress, kInlineDataMarker};
}
constexpr HMXSequenceItem read_bytes(std::size_t length) {
  return {0, static_cast<u16>(length), HMXSequenceItem::kRead, 0};
}
inline HMXSequenceItem write_bytes(Bytes data) {  // the data must stay valid until the transfer has ended
  return {reinterpret_cast<u64>(data.data()), static_cast<u16>(data.size()), HMXSequenceItem::kWrite, 0};
}
