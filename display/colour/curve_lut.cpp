#include "display/colour/curve_lut.h"

#include <algorithm>

namespace {
u32 to_word(double value, const LutLayout& layout) {
  const double scaled = value * layout.full_scale + 0.5;
  if (!(scaled > 0)) return 0;
  const u32 word = scaled < 0x1p32 ? static_cast<u32>(scaled) : ~0u;
  return layout.output_bits < 32 ? std::min(word, (1u << layout.output_bits) - 1) : word;
}
}  // namespace

CurveLut sample_curve_to_lut(const TransferCurve& curve, const LutLayout& layout) {
  CurveLut words(layout.is_packed ? layout.samples / 2 : layout.samples);
  const LutKnot* lower = layout.knots.data();
  for (u32 i = 0; i < layout.samples; ++i) {
    while (lower[1].position < i) ++lower;
    const LutKnot &from = lower[0], &to = lower[1];
    const u32 distance = to.position - from.position;
    // 64 bits, because the values of the knots may be far above white.
    const u64 rise = to.value - from.value;
    const u32 value =
        distance ? from.value + static_cast<u32>(rise * (i - from.position) / distance) : from.value;
    const u32 word = to_word(curve(static_cast<s32>(value) * 0x1p-20), layout);
    if (layout.is_packed)
      words[i / 2] |= word << 16 * (i % 2);
    else
      words[i] = word;
  }
  return words;
}

void write_lut(VelkoRegisterStream& stream, std::span<const u32> words, const LutLayout& layout) {
  const std::span table = layout.last_entry_register ? words.first(words.size() - 1) : words;
  for (u32 channel = 0; channel < 3; ++channel) {
    stream.write(layout.table_register + channel * static_cast<u32>(table.size_bytes()), table);
    if (layout.last_entry_register) stream.write(layout.last_entry_register + 4 * channel, words.last(1));
  }
}

bool program_lut(VelkoRegisterStream& stream, const TransferCurve& curve, const LutLayout& layout) {
  if (!curve) return false;
  write_lut(stream, sample_curve_to_lut(curve, layout), layout);
  return true;
}
