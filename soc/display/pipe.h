// The display pipe as its registers make it: when a frame has been triggered, the next tick of the panel takes over the
// registers, fetches the layers from memory, lays them over each other and gives the picture to the panel.
//
//   soc::DisplayPipe pipe(chip);
//   pipe.on_picture = [&](const soc::Picture& picture) { ... picture.at(x, y) ... };
#pragma once
#include <functional>
#include <vector>

#include "soc/chip.h"
#include "soc/display/map.h"

namespace soc {

struct Picture {
  u32 width = 0, height = 0;
  std::vector<u32> pixels{};  // 0x00RRGGBB, row by row

  u32 at(u32 x, u32 y) const { return pixels.at(y * width + x); }
  bool operator==(const Picture&) const = default;
};

class DisplayPipe : public Storage {
 public:
  static constexpr Time kFrame = kSecond / 60;

  explicit DisplayPipe(Chip& chip);

  u64 read(u64 offset, int width) override { return Storage::read(offset % kRegisters, width); }
  void write(u64 offset, int width, u64 value) override;

  Picture picture;  // what the panel shows
  std::function<void(const Picture&)> on_picture;

 private:
  static constexpr u64 kRegisters = map::kDisplayPipeSize / 2;  // then they come again

  struct Layer {
    u32 mode, format, address, bytes_per_row;
    u32 source, source_size, destination, destination_size;  // pairs: the first one on top
  };

  u32 word(u64 offset) const { return static_cast<u32>(get(offset)); }
  void start_frame();
  Layer layer(u32 index) const;
  void draw(const Layer& layer, Picture& onto) const;
  void raise(u32 interrupts);
  void update_line();

  Chip& chip_;
};

}  // namespace soc
