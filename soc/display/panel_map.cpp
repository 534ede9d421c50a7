#include "soc/display/panel_map.h"

#include <algorithm>

#include "soc/display/coded_map.h"

namespace soc {

PanelCorrectionMap::PanelCorrectionMap(const Source& source, const RegisterOffsets& places, u32 colour,
                                       u32 sample_bits) {
  constexpr u32 kRun = 128, kEntry = 4, kPartSize = 0xC, kPartRows = 0x18;
  const auto word = [&](u64 offset) { return static_cast<u32>(source.registers.get(offset + 4 * colour)); };
  const u32 format = word(places.format), geometry = word(places.geometry);
  x_shift_ = format & 3;
  y_shift_ = format >> 2 & 3;
  columns_ = geometry & 0xFFFF;
  u32 rows = geometry >> 16, first_row = 0;
  samples_.resize(u64{rows} * columns_);
  std::span entries = source.core.memory(word(places.entries), word(places.entries_size));
  if (source.is_partial) {
    const u32 first = word(places.part);
    entries = entries.subspan(first, word(places.part + kPartSize));
    first_row = first / (kEntry * ((columns_ + kRun - 1) / kRun));
    rows = word(places.part + kPartRows) >> 16;
  }
  const auto data = source.core.memory(word(places.data), word(places.data_size));
  std::ranges::copy(decode_correction_map({entries, data, sample_bits}, columns_, rows),
                    samples_.begin() + first_row * columns_);
}

}  // namespace soc
