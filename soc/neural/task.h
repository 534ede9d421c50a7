// What a task of the simulated neural engine does with memory: up to eight transfers, which its descriptor sets. Whoever
// writes programs for it appends their groups.
#pragma once
#include <array>

#include "neural/protocol/task_descriptor.h"

namespace soc {

struct EngineTransfer {
  static constexpr u32 kMost = 8, kRegisters = 0x1'8800, kStride = 0x80;

  union Control {
    u32 word = 0;
    Bit32<0> enabled;
    Bit32<1> writes;  // memory
    Field32<4, 6> base;
  } control;
  u32 offset = 0, size = 0;  // from the address in that base register
};

inline std::array<u32, 4> transfer_group(u32 number, const EngineTransfer& transfer) {
  RegisterGroup group;
  group.first = (EngineTransfer::kRegisters + number * EngineTransfer::kStride) / 4;
  group.others = 2;
  return {group.word, transfer.control.word, transfer.offset, transfer.size};
}

}  // namespace soc
