#include "soc/display/pipe.h"

#include <cstring>
#include <stdexcept>

namespace soc {
namespace {

constexpr u64 kTrigger = 0x4602C, kHardwareFrame = 0x46030, kFrameOutput = 0x45888, kPanelSize = 0x4802C;
constexpr u64 kPanelSignal = 0x4882C, kPanelSignalStatus = 0x48830;
constexpr u64 kInterrupts = 0x45828, kInterruptMask = 0x4582C;
constexpr u32 kTriggered = 1 << 12, kFrameIndex = 0xF00;
constexpr u32 kFrameDone = 1 << 10, kFrameStarted = 1 << 20;
constexpr u32 kLayers = 2, kEnabled = 1u << 31;
constexpr u32 kBlends = 0x20;  // of a layer's mode at the blender

constexpr u32 high(u32 pair) { return pair >> 16; }
constexpr u32 low(u32 pair) { return pair & 0xFFFF; }

u32 blend(u32 over, u32 under) {
  const u32 alpha = over >> 24;
  u32 mixed = 0;
  for (const u32 shift : {0, 8, 16}) {
    const u32 sum = (over >> shift & 0xFF) * alpha + (under >> shift & 0xFF) * (255 - alpha);
    mixed |= (sum + 127) / 255 << shift;
  }
  return mixed;
}

}  // namespace

DisplayPipe::DisplayPipe(Chip& chip) : chip_(chip) {
  chip.core.add_device(map::kDisplayPipe, map::kDisplayPipeSize, *this);
}

void DisplayPipe::write(u64 offset, int width, u64 value) {
  offset %= kRegisters;
  if (offset == kInterrupts) value = get(kInterrupts) & ~value;
  Storage::write(offset, width, value);
  if (offset == kPanelSignal) set(kPanelSignalStatus, !(value & 0xF));
  if (offset == kInterrupts || offset == kInterruptMask) update_line();
  if (offset == kTrigger && value & kTriggered) {
    const Time now = chip_.core.now();
    chip_.core.at((now / kFrame + 1) * kFrame, [this] { start_frame(); });
  }
}

void DisplayPipe::start_frame() {
  if (!(word(kFrameOutput) & 1)) return;
  set(kHardwareFrame, word(kTrigger) & kFrameIndex);
  const u32 size = word(kPanelSize);
  Picture next{low(size), high(size)};
  const u32 background = word(0x60008) >> 16 | word(0x6000C) >> 16 << 8 | word(0x60010) >> 16 << 16;
  next.pixels.assign(next.width * next.height, background);
  const Layer layers[kLayers] = {layer(0), layer(1)};
  raise(kFrameStarted);
  // Memory is read until the last line is out: a surface that is given back too early is seen.
  chip_.core.after(kFrame * 9 / 10, [this, next, layers]() mutable {
    for (u32 i = kLayers; i-- > 0;) draw(layers[i], next);
    picture = std::move(next);
    if (on_picture) on_picture(picture);
    raise(kFrameDone);
  });
}

DisplayPipe::Layer DisplayPipe::layer(u32 index) const {
  const u64 place = 0x5'0000 + index * 0x8000;
  return {word(place + 4) & kEnabled ? word(0x60014 + 4 * index) & 0x30 : 0,
          word(place + 0x1C),
          word(place + 0x30),
          word(place + 0x60),
          word(place + 0x68),
          word(place + 0x70),
          word(place + 0x7C),
          word(place + 0x80)};
}

void DisplayPipe::draw(const Layer& layer, Picture& onto) const {
  constexpr u32 kFourBytes = 1 << 24 | 1 << 26 | 3 << 21 | 0xE4 << 13;
  if (!layer.mode) return;
  if (layer.format != kFourBytes)
    throw std::runtime_error("the display pipe's model does not know this format");
  const u32 width = high(layer.destination_size), height = low(layer.destination_size);
  const u32 left = high(layer.destination), top = low(layer.destination);
  if (left + width > onto.width || top + height > onto.height)
    throw std::runtime_error("the display pipe shows more than the panel has");
  for (u32 y = 0; y < height; ++y) {
    const u32 from_y = low(layer.source) + y * low(layer.source_size) / height;
    const auto row =
        chip_.core.memory(layer.address + u64{from_y} * layer.bytes_per_row, layer.bytes_per_row);
    for (u32 x = 0; x < width; ++x) {
      const u32 from = 4 * (high(layer.source) + x * high(layer.source_size) / width);
      if (from + 4 > row.size()) throw std::runtime_error("the display pipe reads what is not there");
      u32 pixel;
      std::memcpy(&pixel, &row[from], sizeof pixel);
      u32& shown = onto.pixels[(top + y) * onto.width + left + x];
      shown = layer.mode == kBlends ? blend(pixel, shown) : pixel & 0xFF'FFFF;
    }
  }
}

void DisplayPipe::raise(u32 interrupts) {
  set(kInterrupts, get(kInterrupts) | interrupts);
  update_line();
}

void DisplayPipe::update_line() {
  chip_.interrupts.set_line(map::kDisplayFrameLine, get(kInterrupts) & get(kInterruptMask));
}

}  // namespace soc
