#include "soc/display/pipe.h"

#include <bit>
#include <cmath>

#include "soc/display/subpixel_correction.h"

namespace soc {
namespace {

constexpr u64 kTrigger = 0x4602C, kHardwareFrame = 0x46030, kFrameOutput = 0x45888, kPanelSize = 0x4802C;
constexpr u64 kPanelSignal = 0x4882C, kPanelSignalStatus = 0x48830;
constexpr u64 kReset = 0x40000, kResetStatus = 0x45C08;
constexpr u64 kPartEnabled = 0x45880, kPartOrigin = 0x458B4, kPartSize = 0x458B8;
constexpr u64 kShownOrigin = 0x462BC, kShownSize = 0x462C0;
constexpr u64 kInterrupts = 0x45828, kInterruptMask = 0x4582C;
constexpr u32 kTriggered = 1 << 12, kFrameIndex = 0xF00;
constexpr u32 kFrameDone = 1 << 10, kStatistics = 1 << 19, kFrameStarted = 1 << 20, kDimmed = 1 << 17;

// Control registers of the blocks that can calculate a checksum of their output. The checksum is in the following
// register.
constexpr u64 kLayers[] = {0x5015C, 0x5815C}, kBlender = 0x63034,
              kBehindBlender[] = {0x46130, 0x65424, 0x78418, 0x7C124, 0x80018};

constexpr u32 high(u32 pair) { return pair >> 16; }
constexpr u32 low(u32 pair) { return pair & 0xFFFF; }

}  // namespace

DisplayPipe::DisplayPipe(Chip& chip) : chip_(chip) {
  chip.core.add_device(chip::kDisplayPipe, chip::kDisplayPipeSize, *this);
}

// Throws if the pipe has no power. The interrupt registers are accessible without power, because they wake the core.
void DisplayPipe::check_power(u64 offset) const {
  if (offset != kInterrupts && offset != kInterruptMask)
    chip_.power_manager.expect_on(chip::kDisplayPipePower);
}

u64 DisplayPipe::read(u64 offset, int width) {
  offset %= kRegisters;
  check_power(offset);
  return controller.counts(offset) ? controller.read(offset) : Storage::read(offset, width);
}

void DisplayPipe::write(u64 offset, int width, u64 value) {
  offset %= kRegisters;
  check_power(offset);
  if (controller.owns(offset)) return controller.write(offset, static_cast<u32>(value));
  if (offset == kInterrupts) value = get(kInterrupts) & ~value;
  Storage::write(offset, width, value);
  statistics_.on_register_written(offset);
  if (offset == kReset) {
    resets += value & 1;
    set(kResetStatus, value & 1);
  }
  compensation.on_register_written(offset);
  if (offset == kPanelSignal) set(kPanelSignalStatus, !(value & 0xF));
  if (offset == kInterrupts || offset == kInterruptMask) update_interrupt_lines();
  if (offset == kTrigger && value & kTriggered) {
    const Time now = chip_.core.now();
    chip_.core.at((now / kFramePeriod + 1) * kFramePeriod, [this, losses = power_losses_] {
      if (losses == power_losses_) start_frame();
    });
  }
}

void DisplayPipe::power_off() {
  ++power_losses_;
  const u64 mask = get(kInterruptMask) & kWakeUp, raised = get(kInterrupts) & kWakeUp;
  clear();
  set(kInterruptMask, mask);
  set(kInterrupts, raised);
  controller.power_off();
  update_interrupt_lines();
}

DisplayPipe::Frame DisplayPipe::frame() const {
  const bool is_partial = word(kPartEnabled) & 1;
  const auto part = [&](u64 origin, u64 size) -> PanelRegion {
    if (!is_partial) return {0, 0, low(word(kPanelSize)), high(word(kPanelSize))};
    return {high(word(origin)), low(word(origin)), high(word(size)), low(word(size))};
  };
  return {is_partial,
          part(kPartOrigin, kPartSize),
          part(kShownOrigin, kShownSize),
          Blender(*this),
          ColourStages(*this),
          {{*this, 0x5'0000, is_partial}, {*this, 0x5'8000, is_partial}}};
}

void DisplayPipe::start_frame() {
  if (!(word(kFrameOutput) & 1)) return;
  set(kHardwareFrame, word(kTrigger) & kFrameIndex);
  raise(kFrameStarted);
  // The pipe reads the layers shortly before the frame ends. So if the firmware releases a surface too early, the panel
  // shows a wrong picture.
  const u32 index = word(kHardwareFrame) >> 8 & 0xF;
  chip_.core.after(kFramePeriod * 9 / 10, [this, frame = frame(), index, losses = power_losses_] {
    if (losses != power_losses_) return;
    show(frame);
    if (burn_in_.is_on() || panel.ages) update_panel_light(frame);
    if (on_picture) on_picture(picture);
    raise(kFrameDone | (statistics_.count(picture) ? kStatistics : 0) |
          (compensation.end_frame() ? kDimmed : 0));
    controller.on_frame_shown(index);
  });
}

template <typename Value>
void DisplayPipe::update_checksum(u64 block, const Image<Value>& image) {
  if (!(word(block) & 1)) return;
  constexpr u32 kStart = 0x811C'9DC5, kFactor = 0x0100'0193;  // FNV-1a, word by word
  u32 sum = kStart;
  for (const Value& pixel : image.pixels)
    for (const u32 part : std::bit_cast<std::array<u32, sizeof(Value) / sizeof(u32)>>(pixel))
      sum = (sum ^ part) * kFactor;
  set(block + 4, sum);
}

void DisplayPipe::show(const Frame& frame) {
  PositionedLayer layers[Blender::kInputs];
  for (u32 i = 0; i < Blender::kInputs; ++i)
    if (const LayerPipe& layer = frame.layers[i]; layer.is_on() && frame.blender.has(i))
      layers[i] = {layer.left(), layer.top(), layer.fetch(chip_.core)};
  const auto& [is_partial, processed, shown, blender, colours, pipes] = frame;
  Image<Light> blended = blender.blend(processed.width, processed.height, layers);
  compensation.apply(blended, is_partial);
  const u32 size = word(kPanelSize);
  if (picture.width != low(size) || picture.height != high(size)) picture = {low(size), high(size)};
  std::optional<SubpixelCorrection> subpixels;
  if (SubpixelCorrection::is_on(*this)) subpixels.emplace(PanelMap::Source{*this, chip_.core, is_partial});
  Light before{};
  u32 polarities = ~0u, pixel = 0;
  for (u32 y = shown.top; y < shown.top + shown.height; ++y)
    for (u32 x = shown.left; x < shown.left + shown.width; ++x) {
      const Light& light = blended.at(x - processed.left, y - processed.top);
      const u32 here = colours.polarities(x, y);
      // Conversion is skipped if the result would be that of the previous pixel.
      if (light != before || here != polarities || colours.depends_on_position()) {
        pixel = colours.show(light, x, y);
        before = light;
        polarities = here;
      }
      picture.at(x, y) = subpixels ? subpixels->correct(pixel, x, y) : pixel;
    }
  updated_pixels = u64{shown.width} * shown.height;
  for (u32 i = 0; i < Blender::kInputs; ++i) update_checksum(kLayers[i], layers[i].image);
  update_checksum(kBlender, blended);
  for (const u64 block : kBehindBlender) update_checksum(block, picture);
}

void DisplayPipe::update_panel_light(const Frame& frame) {
  static const auto kLight = [] {
    std::array<float, 256> light;
    for (u32 i = 0; i < light.size(); ++i) {
      const float x = static_cast<float>(i) / 255;
      light[i] = x < 0.04045f ? x / 12.92f : std::pow((x + 0.055f) / 1.055f, 2.4f);
    }
    return light;
  }();
  PanelRegion part = frame.shown;
  if (light_.width != picture.width || light_.height != picture.height) {
    light_ = {picture.width, picture.height};
    part = {0, 0, picture.width, picture.height};
  }
  for (u32 y = part.top; y < part.top + part.height; ++y)
    for (u32 x = part.left; x < part.left + part.width; ++x) {
      const u32 pixel = picture.at(x, y);
      light_.at(x, y) = {kLight[pixel >> 16 & 0xFF], kLight[pixel >> 8 & 0xFF], kLight[pixel & 0xFF]};
    }
  burn_in_.apply(light_, part, frame.is_partial);
  if (panel.ages) panel.show(light_, chip_.core.now());
}

void DisplayPipe::raise(u32 interrupts) {
  set(kInterrupts, get(kInterrupts) | interrupts);
  update_interrupt_lines();
}

void DisplayPipe::update_interrupt_lines() {
  const u64 raised = get(kInterrupts) & get(kInterruptMask);
  chip_.interrupts.set_line(chip::kDisplayPipeLines[0], raised & ~u64{kWakeUp});
  chip_.interrupts.set_line(chip::kDisplayPipeLines[1], raised & u64{kWakeUp});
}

}  // namespace soc
