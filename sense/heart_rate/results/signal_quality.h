// Determines whether the reflected light varies more than the ambient light.
#pragma once
#include <array>

#include "common/types.h"

class SignalQuality {
 public:
  explicit SignalQuality(u32 rate) : rate_(rate) {}  // in frames per second

  void add(float light, float darkness);
  bool is_strong() const;
  float light_variance() const { return light_.value(); }  // these two functions return variances
  float ambient_variance() const { return darkness_.value(); }

 private:
  // A band-pass filter whose initial state matches the first value.
  class Filter {
   public:
    float step(float x);

   private:
    float s0_ = 0, s1_ = 0, first_ = 0;
    bool has_first_ = false;
  };
  // The variance over fifteen seconds, in three windows of five seconds.
  class Variance {
   public:
    void add(float x, u32 window, bool has_all_windows);
    float value() const { return variance_; }

   private:
    struct Window {
      float mean = 0, squares = 0;  // `squares`: sum of the squared deviations from the mean
      u32 count = 0;
    };
    std::array<Window, 3> windows_{};
    u32 current_ = 0;
    float variance_ = 0;
  };

  u32 rate_;
  u32 frames_ = 0;
  Filter light_filter_, darkness_filter_;
  Variance light_, darkness_;
};
