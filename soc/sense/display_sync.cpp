#include "soc/sense/display_sync.h"

namespace soc {
namespace {
constexpr u64 kEnabledBit = 2, kAcknowledgeBit = 8;
}

DisplaySync::DisplaySync(ChipInterface& chip, u32 line)
    : chip_(chip), line_(line), frame_(chip, [this] {
        chip_.set_interrupt_line(line_, true);
        frame_.set(period);
      }) {}

void DisplaySync::write(u64 offset, int width, u64 value) {
  if (offset) {
    RegisterStorage::write(offset, width, value);
    return;
  }
  set(0, value & kEnabledBit);
  if (value & kAcknowledgeBit) chip_.set_interrupt_line(line_, false);
  if (!(value & kEnabledBit)) {
    frame_.cancel();
    return;
  }
  if (!frame_.is_set()) frame_.set(period);
}

}  // namespace soc
