#include "display/blocks/statistics/histogram.h"

#include <algorithm>

#include "display/library/log.h"

namespace GXV {
namespace {
using Control = WordRegister<0x84004>;
using ModeRegister = WordRegister<0x84A60>;
using FrameSize = HalfwordPairRegister<0x84A64>;
using BinCount = WordRegister<0x84A68>;
using ReciprocalPixelCount = WordRegister<0x84A6C>;
using HistogramSummary = WordRegister<0x84A70>;  // the first of three registers
constexpr u32 kBinRegisters[] = {0x86000, 0x86400, 0x86800};
constexpr u32 kEnableBit = 2, kPanelTapPointBit = 0x10;
}  // namespace

bool UPBlock_CDFD_v1::did_power_on() {
  mark_all_registers_dirty();
  // After power-on, the histogram hardware is disabled, so the next frame must enable it if it is needed.
  settings_changed = is_on();
  return true;
}

void UPBlock_CDFD_v1::mark_all_registers_dirty() {
  needs_geometry_ = true;
  UPBlock::mark_all_registers_dirty();
}

void UPBlock_CDFD_v1::request_histogram(bool on) {
  if (std::exchange(is_requested_, on) != on) settings_changed = true;
}

void UPBlock_CDFD_v1::request_histogram_for_measurement(bool on) {
  if (std::exchange(is_measuring_, on) != on) settings_changed = true;
}

u32 UPBlock_CDFD_v1::control() const {
  if (tap_point_ > 1) log_error("Warning: Tap point set to illegal value %d \n", +tap_point_);
  return (is_on() ? kEnableBit : 0) | (tap_point_ == 0 ? 0 : kPanelTapPointBit);
}

template <typename Write>
void UPBlock_CDFD_v1::program(Write write) {
  if (is_on() && std::exchange(needs_geometry_, false)) {
    const u64 colours = u64{3} * pipe.width * pipe.height;
    if (!colours)
      log_error("%s: frame size is null (%ux%u): cannot compute inverse value\n", __func__, pipe.width,
                pipe.height);
    write(BinCount{PictureHistogram::kBinCount});
    write(ReciprocalPixelCount{colours ? static_cast<u32>((1u << 28) / colours) : 5});
    write(ModeRegister{0});
    write(FrameSize{pipe.height, pipe.width});
  }
  if (std::exchange(settings_changed, false)) write(Control{control()});
}

GXVStatus UPBlock_CDFD_v1::program_frame(const SwapRequest&, bool) {
  program([this](auto value) { stream.write(value); });
  return GXV_OK;
}

// Writes the settings immediately. A waiting frame may still contain the old settings, so the next frame writes the new
// ones again.
void UPBlock_CDFD_v1::configure_hw() {
  program([this](auto value) { stream.writeDirect(value); });
  settings_changed = true;
}

bool UPBlock_CDFD_v1::is_ready(ActiveRegion& region) {
  if (settings_changed) return false;
  constexpr u32 kSixtyFourPixels = 6;
  if (is_on()) region.alignment_shift = std::max(region.alignment_shift, kSixtyFourPixels);
  return true;
}

void UPBlock_CDFD_v1::get_histogram(PictureHistogram& histogram) const {
  histogram.version = 1;
  histogram.count = PictureHistogram::kBinCount;
  histogram.is_before_panel = tap_point_ == 0;
  for (u32 colour = 0; colour < 3; ++colour)
    for (u32 i = 0; i < PictureHistogram::kBinCount; ++i)
      histogram.bins[i][colour] =
          stream.read<WordRegister<0>>(kBinRegisters[colour] + 4 * i).word & 0xFF'FFFF;
}

// Called for every picture, so it reads as few registers as possible: it stops when all pixels have been counted,
// because the remaining bins are empty.
std::array<u64, 3> UPBlock_CDFD_v1::weighted_sums(
    const std::array<u32, PictureHistogram::kBinCount>& light) const {
  constexpr u64 kDistance = kBinRegisters[1] - kBinRegisters[0];
  static_assert(kBinRegisters[2] - kBinRegisters[1] == kDistance);
  constexpr u32 kAtOnce = 4;
  u32 missing = 3 * pipe.width * pipe.height;
  if (!missing) return {};
  // Each pass of the loop reads several bins, and each bin of a pass has its own sums. With a single sum for each
  // colour, compilers would first add up the products of weight and count of a pass, which takes more instructions.
  u64 red[kAtOnce]{}, green[kAtOnce]{}, blue[kAtOnce]{};
  u64 bin = Registers(stream.window()).base + kBinRegisters[0];
  const auto count = [&](u64 colour) { return read_register32(bin + colour * kDistance) & 0xFF'FFFF; };
  // `&` instead of `&&`: if the loop had two exits, the compiler would combine the partial sums of each colour in every
  // pass.
  for (u32 first = 0; (missing != 0) & (first < light.size()); first += kAtOnce) {
    const u32 weights[kAtOnce] = {light[first], light[first + 1], light[first + 2], light[first + 3]};
#pragma GCC unroll 4
    for (u32 i = 0; i < kAtOnce; ++i, bin += sizeof(u32)) {
      const u32 reds = count(0), greens = count(1), blues = count(2);
      red[i] += u64{weights[i]} * reds;
      green[i] += u64{weights[i]} * greens;
      blue[i] += u64{weights[i]} * blues;
      missing -= reds + greens + blues;
    }
  }
  const auto sum = [](const u64(&parts)[kAtOnce]) { return parts[0] + parts[1] + parts[2] + parts[3]; };
  return {sum(red), sum(green), sum(blue)};
}

std::array<u8, 3> UPBlock_CDFD_v1::get_stats() const {
  std::array<u8, 3> stats;
  for (u32 i = 0; i < stats.size(); ++i)
    stats[i] = static_cast<u8>(stream.read<HistogramSummary>(4 * i).word);
  return stats;
}

}  // namespace GXV
