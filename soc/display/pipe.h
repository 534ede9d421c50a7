// Model of the display pipe. When a frame was triggered, the pipe copies the registers at the panel's next tick,
// fetches the layers from memory (layer_pipe.h), blends them (blender.h), converts the result for the panel
// (colour_stages.h) and shows it.
//
//   soc::DisplayPipe pipe(chip);
//   pipe.on_picture = [&](const soc::Picture& picture) { ... picture.at(x, y) ... };
#pragma once
#include <functional>

#include "chip/display.h"
#include "soc/chip.h"
#include "soc/display/blender.h"
#include "soc/display/burnin_unit.h"
#include "soc/display/colour_stages.h"
#include "soc/display/frame_controller.h"
#include "soc/display/layer_pipe.h"
#include "soc/display/oled.h"
#include "soc/display/picture_statistics.h"
#include "soc/display/pixel_compensation.h"

namespace soc {

using Picture = Image<u32>;  // pixels are 0x00RRGGBB

class DisplayPipe : public RegisterStorage {
  Chip& chip_;

 public:
  static constexpr Time kFramePeriod = FrameController::kFramePeriod;

  explicit DisplayPipe(Chip& chip);

  u64 read(u64 offset, int width) override;
  void write(u64 offset, int width, u64 value) override;
  // Clears the registers; the panel keeps its picture. Throws if a frame is being shown, because a real chip hangs if the
  // pipe loses its power while it reads memory.
  void power_off() override;

  Picture picture;         // the panel's current picture
  u64 updated_pixels = 0;  // number of pixels that the last frame has updated
  u32 resets = 0;
  std::function<void(const Picture&)> on_picture;
  std::function<void(bool is_whole)> on_frame_sent;  // called for the panel
  Oled panel;
  PixelCompensation compensation{*this};
  FrameController controller{chip_, *this, [this](u64 offset, u32 value) { write(offset, 4, value); }};

  static constexpr u32 kWakeUpInterruptBit = 1 << 28;
  // Raises interrupts, also those for faults, which never occur in the model otherwise.
  void raise(u32 interrupts);

 private:
  // The window contains all registers twice.
  static constexpr u64 kRegistersSize = chip::kDisplayPipeSize / 2;

  struct Frame {
    bool is_partial;
    // `processed` can be larger than `shown`, because filters need the surrounding pixels.
    PanelRegion processed, shown;
    Blender blender;
    ColourStages colours;
    LayerPipe layers[Blender::kInputCount];
  };

  u32 word(u64 offset) const { return static_cast<u32>(get(offset)); }
  void check_power(u64 offset) const;
  void check_program_write(u64 offset) const;
  void start_frame();
  void set_busy(bool is_busy);  // sets the registers that report whether a frame is being shown
  Frame frame() const;
  void measure_light();
  void show(const Frame& frame);
  // Calculates the checksum of a block's output, if the firmware has requested it.
  template <typename Value>
  void update_checksum(u64 block, const Image<Value>& image);
  void update_panel_light(const Frame& frame);
  void update_interrupt_lines();

  u32 power_losses_ = 0;  // frames that began before the last loss of power are discarded
  const BurnInUnit burn_in_{*this, chip_.core};
  Image<Light> light_;  // the light that the panel emits
  PictureStatistics statistics_{*this};
};

}  // namespace soc
