// Simulates the movements of a wrist for all sensors of a device. The simulation defines position and orientation at
// each time, and derives acceleration, rotation, magnetic field and air pressure from them, so the sensors never
// contradict each other.
//
//   const soc::Wrist wrist({{soc::Wrist::still, 2}, {soc::Wrist::raised, 0.8}, {soc::Wrist::walking, 10}});
//   wrist.feel(seconds).acceleration
//
// In the reference frame, x points north and z up. A device whose frame has the same orientation lies on its back. See
// hub/sensors/samples.h for the device's axes.
#pragma once
#include <vector>

#include "common/types.h"

namespace soc {

struct Space {
  double x = 0, y = 0, z = 0;
};
struct Turn {  // a unit quaternion that rotates from the device frame to the reference frame
  double x = 0, y = 0, z = 0, w = 1;
};

struct Worn {  // how the watch is worn
  enum Side { left, right } arm = left, crown = right;
};

class Wrist {
 public:
  enum Movement {
    still,
    walking,  // with swinging arms
    raised,  // the arm moves so that the wearer can see the display; `strength` scales the display's tilt of 17 degrees
    lowered,  // the arm moves down until it hangs
    falling,  // the arm falls for a third of a second, then rests
    running,
    climbing,  // stairs
    descending,
    forward,     // the hand moves to the handlebar of a bicycle
    cycling,     // the road causes vibrations
    exercising,  // the arm pushes and pulls
    fidgeting,   // small movements, as at a desk
    tumbling,    // the wearer falls hard on a hand, then lies still and breathes
  };
  struct Phase {
    Movement movement;
    double seconds;
    double pace = 1, strength = 1;  // as multiples of the usual values
  };
  struct Pose {
    Space position;  // metres
    Turn orientation;
  };
  struct Feeling {       // in the device's frame
    Space acceleration;  // in g; (0, 0, -1) for a device that rests on its back, 0 in free fall
    Space rotation;      // radians a second
    Space field;         // microtesla
    double pressure;     // pascals
  };

  explicit Wrist(std::vector<Phase> phases = {}, double start = 0, Worn worn = {})
      : phases_(std::move(phases)), start_(start), worn_(worn) {}

  // Returns the pose at a time in seconds. The wrist is at rest before the first and after the last phase.
  Pose pose(double time) const;
  Feeling feel(double time) const;
  u32 steps(double time) const;  // number of steps since the start

 private:
  std::vector<Phase> phases_;
  double start_;  // start time of the first phase, in seconds
  Worn worn_;
};

Space operator+(Space a, Space b);
Space operator-(Space a, Space b);
Space operator*(double s, Space v);
double norm(Space v);
Turn operator*(Turn a, Turn b);
Turn inverse(Turn q);
Turn turn(Space rotation);  // rotation around the vector's direction; its length is the angle in radians
Space rotation_of(Turn q);  // inverse of `turn`
Space rotate(Turn q, Space v);

}  // namespace soc
