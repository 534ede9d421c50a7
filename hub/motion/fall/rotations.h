// Detects turns of the forearm, and whether they are regular, as when the wearer folds clothes or turns pages. After an
// impact, regular turns show that the wearer has not fallen.
#pragma once
#include <optional>

#include "hub/motion/fall/monitor.h"

class RotationTracker {
 public:
  // Takes the direction of the x axis. If the direction has changed, returns an evaluation of the last turns.
  std::optional<EventWindow> add(Vector3 axis, u64 time);

 private:
  struct ArmDirection {
    Vector3 axis;
    u64 time;
  };
  struct Turn {
    u64 start, end;
    float angle;  // in radians
    Vector3 axis;
    float seconds() const { return static_cast<float>(end - start) / 1e6f; }
  };

  void update_turn();
  void finish_turn();
  EventWindow find_turn_window() const;

  QVRRingBuffer<ArmDirection, 5> pointings_;
  QVRRingBuffer<Turn, 4> turns_;
  ArmDirection start_{}, end_{};
  u32 count_ = 0;  // number of directions that belong to the current turn
};
