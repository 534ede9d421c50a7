// Decides which strokes of the arms are counted for a wearer in a wheelchair: only those while the arm points down. If
// the arm was raised in most of the last epochs, all strokes are counted.
#pragma once
#include "hub/motion/maths/ring_buffer.h"

class WheelchairStrokeFilter {
 public:
  void begin_epoch(bool counts_all_strokes) {
    constexpr float kNeverReached = 1.6f;  // in radians; the arm is tilted by at most a right angle (1.571)
    constexpr u32 kEnough = 10;
    raised_.push(std::max(before_, now_) > 0 && strokes_ > 0);
    strokes_ = 0;
    if (counts_all_strokes) {
      limit_ = kNeverReached;
    } else if (raised_.count() >= kEnough) {
      const u32 most = static_cast<u32>(0.55f * static_cast<float>(raised_.count()) + 4);
      limit_ = raised_.total() >= most ? kNeverReached : 0;
      if (limit_ == 0) raised_.clear();
    }
  }
  void set_tilt(float radians) {
    before_ = now_;
    now_ = radians;
  }
  bool is_arm_raised() const { return std::min(before_, now_) > limit_; }
  void add(u32 strokes) { strokes_ += strokes; }

 private:
  QVRRingBuffer<u8, 20> raised_;
  float limit_ = 0, before_ = 0, now_ = 0;  // angles of the arm in radians
  u32 strokes_ = 0;                         // number of strokes since begin_epoch()
};
