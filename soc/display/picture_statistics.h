// What the display pipe counts of each picture: a histogram of its colours, and the light of parts of it.
#pragma once
#include "soc/display/light.h"
#include "soc/storage.h"

namespace soc {

class PictureStatistics {
 public:
  explicit PictureStatistics(Storage& registers) : registers_(registers) {}

  bool count(const Image<u32>& picture);  // 0x00RRGGBB. Whether there is a new histogram
  void written(u64 offset);               // a register

 private:
  static constexpr u32 kWindows = 16, kChannels = 4;

  void count_colours(const Image<u32>& picture);
  void measure_light(const Image<u32>& picture);

  Storage& registers_;
  std::array<std::array<u64, kWindows>, kChannels> sums_{};  // of the last picture, until they are asked for
  u32 frames_ = 0;
};

}  // namespace soc
