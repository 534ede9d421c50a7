#include "soc/neural/platform.h"

#include "chip/neural.h"

namespace soc {
namespace {
constexpr u64 kCoreResetRegister = 0x4, kScratchRegistersOffset = 0x50, kInboundDoorbellRegister = 0x8000,
              kOutboundDoorbellRegister = 0xC000;
}

u64 NeuralPlatform::read(u64 offset, int width) {
  return offset == kInboundDoorbellRegister ? inbound_ : RegisterStorage::read(offset, width);
}

void NeuralPlatform::write(u64 offset, int width, u64 value) {
  const auto word = static_cast<u32>(value);
  if (offset == kInboundDoorbellRegister) {
    set_inbound_doorbells(inbound_ & ~word);
    return;
  }
  if (offset == kOutboundDoorbellRegister) {
    if (on_doorbells) on_doorbells(word);
    return;
  }
  if (offset == 0) return;  // the identification is read-only
  RegisterStorage::write(offset, width, value);
  if (offset == kCoreResetRegister && word && on_core_reset) on_core_reset();
  const u64 index = (offset - kScratchRegistersOffset) / 4;
  if (index < kScratchRegisterCount && on_scratch) on_scratch(static_cast<u32>(index), word);
}

u32 NeuralPlatform::scratch(u32 index) const {
  return static_cast<u32>(get(kScratchRegistersOffset + 4 * index));
}
void NeuralPlatform::set_scratch(u32 index, u32 value) { set(kScratchRegistersOffset + 4 * index, value); }
void NeuralPlatform::ring(u32 doorbell) { set_inbound_doorbells(inbound_ | 1u << doorbell); }

void NeuralPlatform::set_inbound_doorbells(u32 doorbells) {
  inbound_ = doorbells;
  interrupts_.set_interrupt_line(chip::kNeuralDoorbellInterrupt, inbound_ != 0);
}

}  // namespace soc
