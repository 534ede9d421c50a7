#include "display/blocks/layer/scaler.h"

#include <algorithm>

namespace GXV {
namespace {
// For each direction: the position of the first pixel in the source, the distance between pixels in the source (step),
// and its reciprocal (back), with 20 fractional bits
using HorizontalStartPosition = WordRegister<0x500B8>;
using HorizontalStep = WordRegister<0x500C0>;
using HorizontalStepReciprocal = WordRegister<0x500C8>;
using VerticalStartPosition = WordRegister<0x500D0>;
using VerticalStep = WordRegister<0x500D8>;
using AlphaExpansion = WordRegister<0x501B8>;
constexpr u32 kHorizontalFilterTableRegister = 0x53818, kVerticalFilterTableRegister = 0x53C98;

constexpr u32 scaling_ratio(u32 from, u32 to) {
  return to ? static_cast<u32>(((u64{from} << (FilterBank::kFractionBits + 1)) / to + 1) / 2) : 0;
}

// The factor that converts alpha from the extended range of the colours (see Settings::expands_alpha) to the usual
// range: 341 / 170, in units of 1 / ScalerFilter::kFixedPointOne
constexpr s32 kAlphaExpansionFactor = 8216;
// Returns the weight for alpha: `weight` multiplied by `kAlphaExpansionFactor`. For the first tap, the hardware expects
// -`kAlphaExpansionFactor` instead.
constexpr u16 scale_alpha_weight(s32 weight, u32 tap) {
  if (tap == 0) return static_cast<u16>(-kAlphaExpansionFactor);
  const s32 size =
      std::min((weight < 0 ? -weight : weight) * kAlphaExpansionFactor / ScalerFilter::kFixedPointOne, 32767);
  return static_cast<u16>(weight < 0 ? -size : size);
}
}  // namespace

void LayerScaler::write_filter_table(const LayerRegisters& registers, u32 table, const ScalerFilter& filter,
                                     const ScalerFilter* alpha) {
  for (u32 tap = 0; tap < ScalerFilter::kTapCount; ++tap) {
    std::array<u32, ScalerFilter::kPhaseCount> words;
    for (u32 phase = 0; phase < words.size(); ++phase) {
      const u16 weight = static_cast<u16>(filter.weights[tap][phase]);
      words[phase] = weight | u32{alpha ? scale_alpha_weight(alpha->weights[tap][phase], tap) : weight} << 16;
    }
    registers.write(table, words);
    table += sizeof words;
  }
}

void LayerScaler::program(const LayerRegisters& registers, const Settings& settings) {
  const auto& [planes, destination, is_compressed, expands_alpha] = settings;
  const FilterBank& bank = is_compressed ? compressed_filters : scaler_filters;
  registers.write(AlphaExpansion{expands_alpha});
  for (u32 i = 0; i < planes.size(); ++i) {
    const auto [width, height] = planes[i];
    registers.write(HorizontalStartPosition{0}, i);
    registers.write(HorizontalStep{scaling_ratio(width, destination.width) & ~15u}, i);
    registers.write(HorizontalStepReciprocal{scaling_ratio(destination.width, width)}, i);
    registers.write(VerticalStartPosition{0}, i);
    registers.write(VerticalStep{scaling_ratio(height, destination.height) & ~15u}, i);
  }
  const SelectedFilters choice{.horizontal = bank.select_filter(planes[0].width, destination.width),
                               .vertical = bank.select_filter(planes[0].height, destination.height),
                               .second_horizontal = bank.select_filter(planes[1].width, destination.width),
                               .second_vertical = bank.select_filter(planes[1].height, destination.height),
                               .is_compressed = is_compressed,
                               .expands_alpha = expands_alpha};
  const bool is_new = is_compressed != loaded_.is_compressed || expands_alpha != loaded_.expands_alpha;
  if (is_new || choice.horizontal != loaded_.horizontal ||
      choice.second_horizontal != loaded_.second_horizontal)
    write_filter_table(registers, kHorizontalFilterTableRegister, bank.filters[choice.horizontal], nullptr);
  if (is_new || choice.vertical != loaded_.vertical || choice.second_vertical != loaded_.second_vertical)
    write_filter_table(registers, kVerticalFilterTableRegister, bank.filters[choice.vertical],
                       expands_alpha ? &bank.filters[choice.second_vertical] : nullptr);
  loaded_ = choice;
}

}  // namespace GXV
