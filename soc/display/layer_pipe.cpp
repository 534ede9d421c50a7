#include "soc/display/layer_pipe.h"

#include <algorithm>
#include <numeric>
#include <stdexcept>

namespace soc {
namespace {
constexpr u32 kPositionFractionBits = 20, kFilterPhaseCount = 32, kFilterTapCount = 9,
              kMiddleTapIndex = kFilterTapCount / 2;
constexpr float kAlphaOffset = 0.375f;
constexpr u32 kLongHeadersBit = 2;  // mask in a plane's header control register: 8-byte tile headers

// Bits in a layer's conversion control register
constexpr u32 kBypassBit = 1, kSkipConversionBit = 1 << 4, kSkipDecodingBit = 1 << 8,
              kSkipGamutChangeBit = 1 << 12, kSkipEncodingBit = 1 << 16;

constexpr CurveKnot kDecodingKnots[] = {{0, 0}, {0x200, 1}, {0x201, 1.125}};
// The knots of the encoding curve are one octave apart. An input of 1.0 is in the middle of the curve, because light
// can be brighter than white.
constexpr auto kEncodingKnots = [] {
  std::array<CurveKnot, 24> knots{{{0, 0}, {0x40, 0x1p-14}}};
  for (u32 k = 3; k <= 21; ++k) knots[k - 1] = {0x20 * k, static_cast<float>(1u << (k + 4)) * 0x1p-20f};
  knots[21] = {0x2E0, 64};
  knots[22] = {0x360, 128};
  knots[23] = {0x367, 240};
  return knots;
}();

u32 word(const RegisterStorage& registers, u64 offset) { return static_cast<u32>(registers.get(offset)); }

// Returns the part of a plane's memory that exists. The host may describe a surface that is larger than its memory,
// which is only an error if the pipe reads the missing part.
std::span<const std::byte> available_memory(const Core& core, u64 start, u64 size) {
  const auto whole = core.memory(start, size);
  if (!whole.empty()) return whole;
  // Offsets up to which the memory is known to exist, and from which it is known to be missing.
  u64 existing = 0, missing = size;
  while (missing - existing > 1) {
    const u64 middle = std::midpoint(existing, missing);
    (core.memory(start, middle).empty() ? missing : existing) = middle;
  }
  return core.memory(start, existing);
}
}  // namespace

LayerPipe::Area LayerPipe::read_area(const RegisterStorage& registers, u64 origin, u64 size) {
  const u32 first = word(registers, origin), second = word(registers, size);
  return {first >> 16, first & 0xFFFF, second >> 16, second & 0xFFFF};
}

LayerPipe::Weights LayerPipe::read_weights(const RegisterStorage& registers, u64 table, u32 plane) {
  constexpr float kOne = 4096;
  Weights weights;
  for (float& weight : weights) {
    weight = static_cast<float>(static_cast<s16>(word(registers, table) >> 16 * plane)) / kOne;
    table += 4;
  }
  return weights;
}

LayerPipe::LayerPipe(const RegisterStorage& registers, u64 base, bool is_partial) {
  const auto at = [&](u64 offset) { return word(registers, base + offset); };
  const u32 control = at(0x04);
  is_on_ = control >> 31;
  if (!is_on_) return;
  is_unscaled_ = control & 1;
  format_.word = at(0x1C);
  destination_ = read_area(registers, base + 0x7C, base + 0x80);
  const bool expands_alpha = at(0x1B8) & 1;
  const auto axis = [&](u32 plane, u64 step, u64 table, bool expands) {
    return AxisScaling{at(step + 4 * plane), read_weights(registers, base + table, plane),
                       read_weights(registers, base + table, expands_alpha ? 1 : plane), expands};
  };
  for (u32 i = 0; i < 2; ++i) {
    const u64 plane = base + 4 * i;
    planes_[i] = {.start = at(0x30 + 4 * i),
                  .end = at(0x40 + 4 * i),
                  .header_start = at(0x48 + 4 * i),
                  .header_end = at(0x58 + 4 * i),
                  .layout = {at(0x60 + 4 * i), at(0x24) & 15, at(0x24) >> 4 & 15,
                             at(0x28 + 4 * i) & kLongHeadersBit ? 8u : 4u},
                  .source = read_area(registers, plane + 0x68, plane + 0x70),
                  .across = axis(i, 0xC0, 0x3818, false),
                  .down = axis(i, 0xD8, 0x3C98, expands_alpha)};
  }
  if (is_partial) crop_to_partial_area(registers, base);
  const u32 colours = at(0xE0);
  if (colours & kBypassBit) return;
  constexpr u32 kOffsetFraction = 24;
  constexpr float kOne = 0x1p24;
  colours_.converts = !(colours & kSkipConversionBit);
  colours_.decodes = !(colours & kSkipDecodingBit);
  colours_.changes_gamut = !(colours & kSkipGamutChangeBit);
  colours_.encodes = !(colours & kSkipEncodingBit);
  if (colours_.converts)
    colours_.conversion = {registers, {base + 0xE4, base + 0xF0, base + 0x114}, kOffsetFraction};
  if (colours_.decodes) colours_.decoding = {registers, base + 0x2000, kDecodingKnots, kOne};
  if (colours_.changes_gamut)
    colours_.gamut = {registers, {base + 0x120, base + 0x12C, base + 0x150}, kOffsetFraction};
  if (colours_.encodes) colours_.encoding = {registers, base + 0x4118, kEncodingKnots, kOne};
}

void LayerPipe::crop_to_partial_area(const RegisterStorage& registers, u64 base) {
  destination_ = read_area(registers, base + 0x1A0, base + 0x1A4);
  for (u32 i = 0; i < 2; ++i) {
    const u64 plane = base + 4 * i;
    Area& source = planes_[i].source;
    AxisScaling &across = planes_[i].across, &down = planes_[i].down;
    const Area crop = read_area(registers, plane + 0x190, plane + 0x198);
    across.start =
        (s64{word(registers, plane + 0x1A8)} << 4) - (s64{crop.x - source.x} << kPositionFractionBits);
    down.start =
        (s64{word(registers, plane + 0x1B0)} << 4) - (s64{crop.y - source.y} << kPositionFractionBits);
    source = crop;
  }
}

// Reads a plane of the layer's surface, and rotates and mirrors it.
Image<Pixel> LayerPipe::read(const Core& core, u32 index) const {
  const Plane& plane = planes_[index];
  const bool shares = index && !format_.has_two_planes;
  const Plane& where = planes_[shares ? 0 : index];
  // For a compressed plane, the end address is that of the last unit, not the address behind it.
  constexpr u32 kUnit = 0x40, kHeaderUnit = 0x80;
  const auto [size, headers] =
      format_.is_compressed
          ? std::pair(where.end - where.start + kUnit, where.header_end - where.header_start + kHeaderUnit)
          : std::pair(where.end - where.start, 0u);
  const SurfacePlaneReader reader(
      format_, index, where.layout, available_memory(core, where.start, size),
      headers ? core.memory(where.header_start, headers) : std::span<const std::byte>());
  const auto& [x, y, width, height] = plane.source;
  const bool is_turned = format_.is_turned;
  Image<Pixel> image(is_turned ? height : width, is_turned ? width : height);
  auto pixel = image.pixels.begin();
  for (u32 down = 0; down < image.height; ++down)
    for (u32 across = 0; across < image.width; ++across) {
      const u32 right = format_.is_mirrored ? image.width - 1 - across : across;
      const u32 below = format_.is_upside_down ? image.height - 1 - down : down;
      *pixel++ =
          is_turned ? reader.read(x + width - 1 - below, y + right) : reader.read(x + right, y + below);
    }
  return image;
}

bool LayerPipe::AxisScaling::is_identity() const {
  if (step != 1 << kPositionFractionBits || start || expands_alpha) return false;
  for (u32 tap = 0; tap < kFilterTapCount; ++tap)
    if (weights[tap * kFilterPhaseCount + kFilterPhaseCount / 2] != (tap == kMiddleTapIndex)) return false;
  return true;
}

Image<Pixel> LayerPipe::scale(const Image<Pixel>& source, const Plane& plane) const {
  // Scales an image along one axis. Each target pixel has a position between the source's pixels. The filter's middle
  // tap is applied to the source pixel that is nearest to this position; the distance between them is the phase, which
  // selects the filter's weights.
  const auto resample = [](const Image<Pixel>& from, u32 length, const AxisScaling& axis, bool is_down) {
    if (axis.is_identity() && length == (is_down ? from.height : from.width)) return from;
    Image<Pixel> to(is_down ? from.width : length, is_down ? length : from.height);
    const s64 last = s64{is_down ? from.height : from.width} - 1;
    for (u32 i = 0; i < length; ++i) {
      constexpr u32 kRounding = (1 << (kPositionFractionBits - 1)) + (1 << (kPositionFractionBits - 6));
      const s64 position = s64{axis.step} * i + axis.start + kRounding;
      const u32 phase = static_cast<u32>(position >> (kPositionFractionBits - 5)) & (kFilterPhaseCount - 1);
      for (u32 j = 0; j < (is_down ? to.width : to.height); ++j) {
        Pixel sum{};
        for (u32 tap = 0; tap < kFilterTapCount; ++tap) {
          const float weight = axis.weights[tap * kFilterPhaseCount + phase],
                      of_alpha = axis.alpha[tap * kFilterPhaseCount + phase];
          if (weight == 0 && of_alpha == 0) continue;
          const u32 k = static_cast<u32>(
              std::clamp<s64>((position >> kPositionFractionBits) + tap - kMiddleTapIndex, 0, last));
          const Pixel& pixel = is_down ? from.at(j, k) : from.at(k, j);
          for (u32 c = 0; c < 3; ++c) sum.colour[c] += weight * pixel.colour[c];
          sum.alpha += of_alpha * (axis.expands_alpha && tap == 0 ? kAlphaOffset : pixel.alpha);
        }
        (is_down ? to.at(j, i) : to.at(i, j)) = sum;
      }
    }
    return to;
  };
  return resample(resample(source, destination_.width, plane.across, false), destination_.height, plane.down,
                  true);
}

Light LayerPipe::convert_colour(const Light& colour) const {
  Light converted = colours_.converts ? colours_.conversion(colour) : colour;
  if (colours_.decodes) converted = colours_.decoding(converted);
  if (colours_.changes_gamut) converted = colours_.gamut(converted);
  return colours_.encodes ? colours_.encoding(converted) : converted;
}

Image<Pixel> LayerPipe::read_image(const Core& core) const {
  const auto plane = [&](u32 index) {
    Image<Pixel> image = read(core, index);
    if (!is_unscaled_) return scale(image, planes_[index]);
    if (image.width != destination_.width || image.height != destination_.height)
      throw std::runtime_error("the display pipe shows an unscaled layer that does not fit its place");
    return image;
  };
  Image<Pixel> image = plane(0);
  if (format_.has_two_planes || !format_.is_rgb) {
    const Image<Pixel> second = plane(1);
    for (std::size_t i = 0; i < image.pixels.size(); ++i) {
      Pixel& pixel = image.pixels[i];
      if (format_.is_rgb)
        pixel.alpha = second.pixels[i].alpha;
      else
        pixel.colour = {pixel.colour[0], second.pixels[i].colour[1], second.pixels[i].colour[2]};
    }
  }
  if (!colours_.converts && !colours_.decodes && !colours_.changes_gamut && !colours_.encodes) return image;
  Light before = image.pixels.at(0).colour, after = convert_colour(before);
  // Conversion is skipped if the colour is that of the previous pixel, which is often the case.
  for (Pixel& pixel : image.pixels) {
    if (pixel.colour != before) {
      before = pixel.colour;
      after = convert_colour(before);
    }
    pixel.colour = after;
  }
  return image;
}

}  // namespace soc
