#include "gpu/counters/units.h"

#include <algorithm>

#include "gpu/hardware/gpu.h"
#include "gpu/memory/init_data.h"

namespace {
constexpr u32 kMaxGpuUnits = 32, kWordsPerUnit = 4;  // 64-bit words per unit

u32 gpu_unit_count() { return std::min<u32>(kpqConfiguration.pipes, kMaxGpuUnits); }
}  // namespace

u32 max_gpu_unit_counter_words() { return gpu_unit_count() * kWordsPerUnit; }

std::span<const u64> read_gpu_unit_counters() {
  using UnitSelect = WordRegister<0x112F8>;
  using FirstCounterOfUnit = WordRegister<0x11308>;
  constexpr u64 kDistance = 8;
  static u64 sampled[kMaxGpuUnits * kWordsPerUnit];
  u32 words = 0;
  for (u32 unit = 0; unit < gpu_unit_count(); ++unit) {
    write(kpqGpu, UnitSelect{unit});
    if (!read<FirstCounterOfUnit>(kpqGpu).word) continue;
    for (u32 i = 0; i < kWordsPerUnit; ++i) {
      const u64 low = read<FirstCounterOfUnit>(kpqGpu, 2 * i * kDistance).word;
      const u64 high = read<FirstCounterOfUnit>(kpqGpu, (2 * i + 1) * kDistance).word;
      sampled[words] = low | high << 32;
      ++words;
    }
  }
  return {sampled, words};
}
