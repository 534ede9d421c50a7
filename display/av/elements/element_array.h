// Timings to compare others with. Elements of other kinds do not count.
#pragma once
#include "display/av/elements/timing.h"

class PYXAVElementArray : public ZLKArray {
  KIT_CLASS(PYXAVElementArray, ZLKArray);

 public:
  bool hasSameRefreshRate(const PYXAVVideoTimingElement& timing) const;
  bool hasSameAspectRatio(const PYXAVVideoTimingElement& timing) const;
  bool hasSameActiveSize(const PYXAVVideoTimingElement& timing) const;
  bool hasSameResolutionClass(const PYXAVVideoTimingElement& timing) const;  // nearly as many pixels
  bool hasSlowerElement(const PYXAVVideoTimingElement& timing) const;

 private:
  template <typename Fits>
  bool has(Fits fits) const;
};
