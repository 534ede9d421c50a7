// Single turns of the forearm, one after the other: who folds clothes or turns pages makes them regularly.
#pragma once
#include <optional>

#include "hub/motion/fall/monitor.h"

class RotationTracker {
 public:
  // Where the x axis points. What the last turns say, when there was something new.
  std::optional<EventWindow> add(Vector3 axis, u64 time);

 private:
  struct Pointing {
    Vector3 axis;
    u64 time;
  };
  struct Turn {
    u64 start, end;
    float angle;  // radians
    Vector3 axis;
    float seconds() const { return static_cast<float>(end - start) / 1e6f; }
  };

  void follow();
  void finish();
  EventWindow judge() const;

  QVRRingBuffer<Pointing, 5> pointings_;
  QVRRingBuffer<Turn, 4> turns_;
  Pointing start_{}, end_{};
  u32 count_ = 0;  // of the pointings that belong to the turn
};
