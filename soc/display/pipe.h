// The display pipe as its registers make it: when a frame has been triggered, the next tick of the panel takes over the
// registers, fetches the layers from memory (layer_pipe.h), lays them over each other (blender.h) and gives the panel what the
// colour stages make of that (colour_stages.h).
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

using Picture = Image<u32>;  // 0x00RRGGBB

class DisplayPipe : public Storage {
  Chip& chip_;

 public:
  static constexpr Time kFrame = kSecond / 60;

  explicit DisplayPipe(Chip& chip);

  u64 read(u64 offset, int width) override;
  void write(u64 offset, int width, u64 value) override;
  void lose_power();  // the panel keeps its picture

  Picture picture;         // what the panel shows
  u64 updated_pixels = 0;  // by the last frame
  u32 resets = 0;
  std::function<void(const Picture&)> on_picture;
  Oled panel;
  PixelCompensation compensation{*this};
  FrameController controller{chip_, *this, [this](u64 offset, u32 value) { write(offset, 4, value); }};

  static constexpr u32 kWakeUp = 1 << 28;
  void raise(u32 interrupts);  // also those of faults, which it has none of by itself

 private:
  static constexpr u64 kRegisters = chip::kDisplayPipeSize / 2;  // then they come again

  struct Frame {
    bool is_partial;
    PanelPart processed, shown;  // the filters may need more than is shown
    Blender blender;
    ColourStages colours;
    LayerPipe layers[Blender::kInputs];
  };

  u32 word(u64 offset) const { return static_cast<u32>(get(offset)); }
  void expect_power(u64 offset) const;
  void start_frame();
  Frame frame() const;
  void show(const Frame& frame);
  template <typename Value>
  void add_up(u64 block, const Image<Value>& image);  // for a host that compares pictures
  void give_to_panel(const Frame& frame);
  void update_line();

  u32 power_ups_ = 0;  // no frame outlives one
  const BurnInUnit burn_in_{*this, chip_.core};
  Image<Light> light_;  // that the panel gives
  PictureStatistics statistics_{*this};
};

}  // namespace soc
