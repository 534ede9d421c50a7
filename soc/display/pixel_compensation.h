// Makes the picture's light stronger by a gain, and tells how far the light behind the panel has been dimmed.
#pragma once
#include "soc/storage.h"

namespace soc {

class PixelCompensation {
 public:
  explicit PixelCompensation(Storage& registers) : registers_(registers) {}

  void written(u64 offset);  // a register
  bool follow_frame();       // whether the light has changed
  bool is_stuck = false;     // then it does not come out of a reset

 private:
  Storage& registers_;
};

float pixel_gain(const Storage& registers);

}  // namespace soc
