#include "gpu/counters/units.h"

#include <algorithm>

#include "gpu/hardware/gpu.h"
#include "gpu/memory/init_data.h"

namespace {
constexpr u32 kMaxUnits = 32, kUnitWords = 4;  // 64-bit words per unit

u32 unit_count() { return std::min<u32>(kpqConfiguration.pipes, kMaxUnits); }
}  // namespace

u32 max_unit_words() { return unit_count() * kUnitWords; }

std::span<const u64> sample_units() {
  using Select = WordRegister<0x112F8>;
  using First = WordRegister<0x11308>;
  constexpr u64 kDistance = 8;
  static u64 sampled[kMaxUnits * kUnitWords];
  u32 words = 0;
  for (u32 unit = 0; unit < unit_count(); ++unit) {
    write(kpqGpu, Select{unit});
    if (!read<First>(kpqGpu).word) continue;
    for (u32 i = 0; i < kUnitWords; ++i) {
      const u64 low = read<First>(kpqGpu, 2 * i * kDistance).word;
      const u64 high = read<First>(kpqGpu, (2 * i + 1) * kDistance).word;
      sampled[words] = low | high << 32;
      ++words;
    }
  }
  return {sampled, words};
}
