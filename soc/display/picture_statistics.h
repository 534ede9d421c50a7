// Model of the display pipe's statistics: a histogram of each picture's colours, and the amount of light in parts of
// the picture.
#pragma once
#include "soc/display/light.h"
#include "soc/storage.h"

namespace soc {

class PictureStatistics {
 public:
  explicit PictureStatistics(RegisterStorage& registers) : registers_(registers) {}

  // These functions measure a picture, whose pixels are 0x00RRGGBB.
  bool measures_light() const;
  void measure_light(const Image<u32>& picture);
  bool count_colours(const Image<u32>& picture);  // returns whether there is a new histogram
  void on_register_written(u64 offset);           // must be called after a register was written

 private:
  static constexpr u32 kWindowCount = 16, kChannelCount = 4;

  RegisterStorage& registers_;
  // The sums for the last picture. They are copied to the registers when the firmware requests this.
  std::array<std::array<u64, kWindowCount>, kChannelCount> sums_{};
  u32 frames_ = 0;
};

}  // namespace soc
