// The memory accesses of a task in the simulated neural engine. A task reads a tile and up to eight pieces of its
// kernel, and writes a tile. The task's descriptor begins with a header, which selects the base addresses. Groups of
// register values follow, which contain the offset and size of each transfer; registers_of_transfer() returns such a
// group.
#pragma once
#include <array>

#include "neural/protocol/task_descriptor.h"

namespace soc {

struct EngineTransfer {
  // The first eight transfers read kernels.
  static constexpr u32 kTileSource = 8, kTileDestination = 9, kTransferCount = 10;
  static constexpr u32 register_offset(u32 number) {
    switch (number) {
      case kTileSource: return 0xC800;
      case kTileDestination: return 0x1'0800;
      default: return 0x1'8800 + 0x80 * number;
    }
  }

  u32 control = 0;  // bit 0: enabled
  u32 offset = 0, size = 0;
};

inline std::array<u32, 4> registers_of_transfer(u32 number, const EngineTransfer& transfer) {
  RegisterGroup group;
  group.first = EngineTransfer::register_offset(number) / 4;
  group.others = 2;
  return {group.word, transfer.control, transfer.offset, transfer.size};
}

}  // namespace soc
