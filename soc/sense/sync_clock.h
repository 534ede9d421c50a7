// The clock that one chip provides to others. New settings take effect immediately.
#pragma once
#include "soc/storage.h"

namespace soc {

class SyncClock : public RegisterStorage {
 public:
  void write(u64 offset, int width, u64 value) override {
    constexpr u64 kSendControl = 0x24, kUpdates = 1 << 4;
    RegisterStorage::write(offset, width, offset == kSendControl ? value & ~kUpdates : value);
  }
};

}  // namespace soc
