#include "soc/display/pipe.h"

#include <bit>
#include <cmath>
#include <stdexcept>

#include "soc/display/subpixel_correction.h"

namespace soc {
namespace {

constexpr u64 kFrameStartRegister = 0x4602C, kCurrentFrameRegister = 0x46030,
              kFrameOutputEnabledRegister = 0x45888, kPanelSizeRegister = 0x4802C;
constexpr u64 kPipeStatusRegister = 0x45004, kFrameOutputStatusRegister = 0x4588C;
constexpr u32 kPipeBusyBit = 1 << 4, kOutputRunsBit = 1 << 2;
constexpr u64 kPanelSyncRegister = 0x4882C, kPanelSyncStatusRegister = 0x48830;
constexpr u64 kResetRegister = 0x40000, kResetStatusRegister = 0x45C08;
constexpr u64 kPartialUpdateEnabledRegister = 0x45880, kPartialUpdateOriginRegister = 0x458B4,
              kPartialUpdateSizeRegister = 0x458B8;
constexpr u64 kVisibleOriginRegister = 0x462BC, kVisibleSizeRegister = 0x462C0;
constexpr u64 kInterruptRegister = 0x45828, kInterruptMaskRegister = 0x4582C;
constexpr u64 kDecompressionStatusRegisters[] = {0x50184, 0x58184};  // of the two planes
constexpr u32 kStartFrameBit = 1 << 12, kFrameIndexMask = 0xF00;
constexpr u32 kFrameDoneInterrupt = 1 << 10, kStatisticsInterrupt = 1 << 19, kFrameStartedInterrupt = 1 << 20,
              kDimmingDoneInterrupt = 1 << 17;

// Control registers of the blocks that can calculate a checksum of their output. The checksum is in the following
// register.
constexpr u64 kLayerChecksumRegisters[] = {0x5015C, 0x5815C}, kBlenderChecksumRegister = 0x63034,
              kOutputChecksumRegisters[] = {0x46130, 0x65424, 0x78418, 0x7C124, 0x80018};

constexpr bool clears_written_bits(u64 offset) {
  return offset == kInterruptRegister || offset == kDecompressionStatusRegisters[0] ||
         offset == kDecompressionStatusRegisters[1];
}

constexpr u32 high_half(u32 pair) { return pair >> 16; }
constexpr u32 low_half(u32 pair) { return pair & 0xFFFF; }

}  // namespace

DisplayPipe::DisplayPipe(Chip& chip) : chip_(chip) {
  chip.core.add_device(chip::kDisplayPipeAddress, chip::kDisplayPipeSize, *this);
}

// Throws if the pipe has no power. The interrupt registers are accessible without power, because they wake the core.
void DisplayPipe::check_power(u64 offset) const {
  if (offset != kInterruptRegister && offset != kInterruptMaskRegister)
    chip_.power_manager.check_power_on(chip::kDisplayPipePowerRegister);
}

u64 DisplayPipe::read(u64 offset, int width) {
  offset %= kRegistersSize;
  check_power(offset);
  return controller.counts(offset) ? controller.read(offset) : RegisterStorage::read(offset, width);
}

// Throws if the program of one of the pipe's processors is written while that processor is not held in reset.
void DisplayPipe::check_program_write(u64 offset) const {
  constexpr struct { u64 program, run_control; } kProcessors[] = {{0, 0x1'0008}, {0xC'4000, 0xD'4008}};
  constexpr u64 kProgramSize = 0x8000, kHeldInReset = 3;
  for (const auto& [program, run_control] : kProcessors)
    if (offset - program < kProgramSize && get(run_control) != kHeldInReset)
      throw std::runtime_error("the program of a display processor is written while it is not held in reset");
}

void DisplayPipe::write(u64 offset, int width, u64 value) {
  offset %= kRegistersSize;
  check_power(offset);
  check_program_write(offset);
  if (controller.has_register(offset)) return controller.write(offset, static_cast<u32>(value));
  if (clears_written_bits(offset)) value = get(offset) & ~value;
  RegisterStorage::write(offset, width, value);
  statistics_.on_register_written(offset);
  if (offset == kResetRegister) {
    resets += value & 1;
    set(kResetStatusRegister, value & 1);
  }
  compensation.on_register_written(offset);
  if (offset == kPanelSyncRegister) set(kPanelSyncStatusRegister, !(value & 0xF));
  if (offset == kInterruptRegister || offset == kInterruptMaskRegister) update_interrupt_lines();
  if (offset == kFrameStartRegister && value & kStartFrameBit) {
    const Time now = chip_.core.now();
    chip_.core.at((now / kFramePeriod + 1) * kFramePeriod, [this, losses = power_losses_] {
      if (losses == power_losses_) start_frame();
    });
  }
}

void DisplayPipe::set_busy(bool is_busy) {
  set(kPipeStatusRegister, is_busy ? kPipeBusyBit : 0);
  set(kFrameOutputStatusRegister, is_busy ? kOutputRunsBit : 0);
}

void DisplayPipe::power_off() {
  if (get(kPipeStatusRegister)) throw std::runtime_error("the display pipe loses its power during a frame");
  ++power_losses_;
  const u64 mask = get(kInterruptMaskRegister) & kWakeUpInterruptBit,
            raised = get(kInterruptRegister) & kWakeUpInterruptBit;
  clear();
  set(kInterruptMaskRegister, mask);
  set(kInterruptRegister, raised);
  controller.power_off();
  update_interrupt_lines();
}

DisplayPipe::Frame DisplayPipe::frame() const {
  const bool is_partial = word(kPartialUpdateEnabledRegister) & 1;
  const auto part = [&](u64 origin, u64 size) -> PanelRegion {
    if (!is_partial) return {0, 0, low_half(word(kPanelSizeRegister)), high_half(word(kPanelSizeRegister))};
    return {high_half(word(origin)), low_half(word(origin)), high_half(word(size)), low_half(word(size))};
  };
  return {is_partial,
          part(kPartialUpdateOriginRegister, kPartialUpdateSizeRegister),
          part(kVisibleOriginRegister, kVisibleSizeRegister),
          Blender(*this),
          ColourStages(*this),
          {{*this, 0x5'0000, is_partial}, {*this, 0x5'8000, is_partial}}};
}

void DisplayPipe::start_frame() {
  if (!(word(kFrameOutputEnabledRegister) & 1)) return;
  set(kCurrentFrameRegister, word(kFrameStartRegister) & kFrameIndexMask);
  set_busy(true);
  if (statistics_.measures_light()) measure_light();
  raise(kFrameStartedInterrupt);
  // The pipe reads the layers shortly before the frame ends. So if the firmware releases a surface too early, the panel
  // shows a wrong picture.
  const u32 index = word(kCurrentFrameRegister) >> 8 & 0xF;
  const Time start = chip_.core.now();
  constexpr Time kDuration = kFramePeriod * 9 / 10;
  const u32 rows = high_half(word(kPanelSizeRegister));
  for (u32 row = 0; burn_in_.is_on() && row < rows; ++row)
    chip_.core.schedule_after(kDuration * row / rows, [=, this, losses = power_losses_] {
      if (losses == power_losses_) burn_in_.erase_previous_wear(row, rows);
    });
  chip_.core.schedule_after(kDuration, [=, this, frame = frame(), losses = power_losses_] {
    if (losses != power_losses_) return;
    set_busy(false);
    show(frame);
    if (burn_in_.is_on() || panel.ages) update_panel_light(frame);
    if (on_frame_sent) on_frame_sent(!frame.is_partial);
    if (on_picture) on_picture(picture);
    raise(kFrameDoneInterrupt | (statistics_.count_colours(picture) ? kStatisticsInterrupt : 0) |
          (compensation.end_frame() ? kDimmingDoneInterrupt : 0));
    controller.on_frame_shown(index, start);
  });
}

// The firmware reads the light sums when a frame starts, and takes them for those of this frame. So this model already
// calculates them then, although the panel shows the picture later.
void DisplayPipe::measure_light() {
  const Image<u32> shown = picture;
  show(frame());
  statistics_.measure_light(picture);
  picture = shown;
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
  PositionedLayer layers[Blender::kInputCount];
  for (u32 i = 0; i < Blender::kInputCount; ++i)
    if (const LayerPipe& layer = frame.layers[i]; layer.is_on() && frame.blender.has_input(i))
      layers[i] = {layer.left(), layer.top(), layer.read_image(chip_.core)};
  const auto& [is_partial, processed, shown, blender, colours, pipes] = frame;
  Image<Light> blended = blender.blend(processed.width, processed.height, layers);
  compensation.apply(blended, is_partial);
  const u32 size = word(kPanelSizeRegister);
  if (picture.width != low_half(size) || picture.height != high_half(size))
    picture = {low_half(size), high_half(size)};
  std::optional<SubpixelCorrection> subpixels;
  if (SubpixelCorrection::is_on(*this))
    subpixels.emplace(PanelCorrectionMap::Source{*this, chip_.core, is_partial});
  Light before{};
  u32 curve_selection = ~0u, pixel = 0;
  for (u32 y = shown.top; y < shown.top + shown.height; ++y)
    for (u32 x = shown.left; x < shown.left + shown.width; ++x) {
      const Light& light = blended.at(x - processed.left, y - processed.top);
      const u32 here = colours.curve_selection(x, y);
      // Conversion is skipped if the result would be that of the previous pixel.
      if (light != before || here != curve_selection || colours.depends_on_position()) {
        pixel = colours.panel_pixel(light, x, y);
        before = light;
        curve_selection = here;
      }
      picture.at(x, y) = subpixels ? subpixels->correct_pixel(pixel, x, y) : pixel;
    }
  updated_pixels = u64{shown.width} * shown.height;
  for (u32 i = 0; i < Blender::kInputCount; ++i) update_checksum(kLayerChecksumRegisters[i], layers[i].image);
  update_checksum(kBlenderChecksumRegister, blended);
  for (const u64 block : kOutputChecksumRegisters) update_checksum(block, picture);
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
  set(kInterruptRegister, get(kInterruptRegister) | interrupts);
  update_interrupt_lines();
}

void DisplayPipe::update_interrupt_lines() {
  const u64 raised = get(kInterruptRegister) & get(kInterruptMaskRegister);
  chip_.interrupts.set_interrupt_line(chip::kDisplayPipeInterrupts[0], raised & ~u64{kWakeUpInterruptBit});
  chip_.interrupts.set_interrupt_line(chip::kDisplayPipeInterrupts[1], raised & u64{kWakeUpInterruptBit});
}

}  // namespace soc
