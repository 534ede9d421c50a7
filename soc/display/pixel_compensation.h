// Makes up for light that the picture does not get: it is stronger by a gain, and more where the light behind the panel is
// dimmed for a dark picture. Its curve of brightness is the host's choice.
#pragma once
#include "soc/display/light.h"
#include "soc/storage.h"

namespace soc {

class PixelCompensation {
 public:
  explicit PixelCompensation(Storage& registers) : registers_(registers) {}

  void written(u64 offset);  // a register
  void pass(Image<Light>& picture, bool is_partial);
  bool end_frame();       // whether the light behind the panel has changed
  bool is_stuck = false;  // then it does not come out of a reset

 private:
  bool is_on() const { return registers_.get(kControl) & 1; }
  void dim(Image<Light>& picture, bool is_partial);
  void follow_curve(Image<Light>& picture) const;

  static constexpr u64 kControl = 0xB0004;
  Storage& registers_;
  float saved_ = 1;  // by how much less light the picture needs than there would be
};

float pixel_gain(const Storage& registers);

}  // namespace soc
