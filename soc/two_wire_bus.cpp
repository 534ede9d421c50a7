#include "soc/two_wire_bus.h"

#include <utility>

namespace soc {

void TwoWireBus::disconnect(u32 address) {
  const auto chip = chips_.find(address);
  if (chip == chips_.end()) return;
  if (addressed_ == chip->second) addressed_ = nullptr;
  chips_.erase(chip);
}

// Handles a start condition. If it follows without a stop condition, the chip that was addressed before keeps the
// register number that the master has sent, so that the master can now read this register.
bool TwoWireBus::address(u32 byte) {
  const auto chip = chips_.find(byte >> 1);
  addressed_ = chip != chips_.end() && chip->second->start(byte & 1) ? chip->second : nullptr;
  return addressed_;
}

void TwoWireBus::release() {
  if (TwoWireChip* const chip = std::exchange(addressed_, nullptr)) chip->stop();
}

TwoWireBus::Result TwoWireBus::execute(TwoWireWord word, std::vector<u8>& received) {
  constexpr u32 kBitsPerByte = 9;  // including the acknowledgement
  // Bits a second. Chosen freely: how the controllers' registers set the clock is not documented.
  constexpr u32 kFrequency = 400'000;
  const u32 bytes = word.read ? +word.byte : 1;
  const u64 bits = kBitsPerByte * bytes + word.start + word.stop;
  bool acknowledged;
  if (word.start) {
    acknowledged = address(word.byte);
  } else if (word.read) {
    acknowledged = addressed_;
    for (u32 i = 0; i < bytes; ++i) received.push_back(addressed_ ? addressed_->read() : 0xFF);
  } else {
    acknowledged = addressed_ && addressed_->write(static_cast<u8>(word.byte));
  }
  const Time stretch = addressed_ ? bytes * addressed_->clock_stretch : 0;
  if (word.stop || !acknowledged) release();
  return {acknowledged, bits * kSecond / kFrequency + stretch};
}

}  // namespace soc
