// An array of timings that other timings are compared with. Elements of other types are ignored.
#pragma once
#include "display/av/elements/timing.h"

class PYXAVElementArray : public ZLKArray {
  KIT_CLASS(PYXAVElementArray, ZLKArray);

 public:
  bool hasSameRefreshRate(const PYXAVVideoTimingElement& timing) const;
  bool hasSameAspectRatio(const PYXAVVideoTimingElement& timing) const;
  bool hasSameActiveSize(const PYXAVVideoTimingElement& timing) const;
  // Returns whether the array contains a timing with a similar number of pixels.
  bool hasSameResolutionClass(const PYXAVVideoTimingElement& timing) const;
  bool hasSlowerElement(const PYXAVVideoTimingElement& timing) const;

 private:
  template <typename Matches>
  bool has_matching_element(Matches matches) const;
};
