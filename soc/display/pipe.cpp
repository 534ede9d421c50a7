#include "soc/display/pipe.h"

#include <algorithm>
#include <cmath>

namespace soc {
namespace {

constexpr u64 kTrigger = 0x4602C, kHardwareFrame = 0x46030, kFrameOutput = 0x45888, kPanelSize = 0x4802C;
constexpr u64 kPanelSignal = 0x4882C, kPanelSignalStatus = 0x48830;
constexpr u64 kInterrupts = 0x45828, kInterruptMask = 0x4582C;
constexpr u32 kTriggered = 1 << 12, kFrameIndex = 0xF00;
constexpr u32 kFrameDone = 1 << 10, kFrameStarted = 1 << 20;

constexpr u32 high(u32 pair) { return pair >> 16; }
constexpr u32 low(u32 pair) { return pair & 0xFFFF; }

// As the panel wants it.
u32 encode(const Light& light, bool is_encoded) {
  u32 pixel = 0;
  for (const float value : light) {
    const float x = std::clamp(value, 0.0f, 1.0f);
    const float signal = is_encoded       ? x
                         : x < 0.0031308f ? 12.92f * x
                                          : 1.055f * std::pow(x, 1 / 2.4f) - 0.055f;
    pixel = pixel << 8 | static_cast<u32>(signal * 255 + 0.5f);
  }
  return pixel;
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
  const Frame frame{low(size), high(size), Blender(*this), {{*this, 0x5'0000}, {*this, 0x5'8000}}};
  raise(kFrameStarted);
  // Memory is read until the last line is out: a surface that is given back too early is seen.
  chip_.core.after(kFrame * 9 / 10, [this, frame] {
    picture = show(frame);
    if (on_picture) on_picture(picture);
    raise(kFrameDone);
  });
}

Picture DisplayPipe::show(const Frame& frame) const {
  PlacedLayer layers[Blender::kInputs];
  for (u32 i = 0; i < Blender::kInputs; ++i)
    if (const LayerPipe& layer = frame.layers[i]; layer.is_on() && frame.blender.has(i))
      layers[i] = {layer.left(), layer.top(), layer.fetch(chip_.core)};
  const Image<Light> blended = frame.blender.blend(frame.width, frame.height, layers);
  Picture next(frame.width, frame.height);
  Light before = blended.pixels.at(0);
  u32 pixel = encode(before, !frame.blender.gives_light());
  for (std::size_t i = 0; i < blended.pixels.size(); ++i) {
    if (blended.pixels[i] != before) pixel = encode(before = blended.pixels[i], !frame.blender.gives_light());
    next.pixels[i] = pixel;
  }
  return next;
}

void DisplayPipe::raise(u32 interrupts) {
  set(kInterrupts, get(kInterrupts) | interrupts);
  update_line();
}

void DisplayPipe::update_line() {
  chip_.interrupts.set_line(map::kDisplayFrameLine, get(kInterrupts) & get(kInterruptMask));
}

}  // namespace soc
