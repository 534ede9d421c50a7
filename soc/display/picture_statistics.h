// The display pipe's statistics of each picture: a histogram of its colours, and the light in parts of the picture.
#pragma once
#include "soc/display/light.h"
#include "soc/storage.h"

namespace soc {

class PictureStatistics {
 public:
  explicit PictureStatistics(Storage& registers) : registers_(registers) {}

  bool count(const Image<u32>& picture);  // pixels are 0x00RRGGBB; returns whether there is a new histogram
  void written(u64 offset);               // call it after a register was written

 private:
  static constexpr u32 kWindows = 16, kChannels = 4;

  void count_colours(const Image<u32>& picture);
  void measure_light(const Image<u32>& picture);

  Storage& registers_;
  // Sums of the last picture, which are copied to the registers on request.
  std::array<std::array<u64, kWindows>, kChannels> sums_{};
  u32 frames_ = 0;
};

}  // namespace soc
