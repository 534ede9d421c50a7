// Simulates the movements of a wrist for all sensors of a device. The simulation defines position and orientation at
// each time, and derives acceleration, rotation, magnetic field and air pressure from them, so the sensors never
// contradict each other.
//
//   const soc::Wrist wrist({{soc::Wrist::still, 2}, {soc::Wrist::raised, 0.8}, {soc::Wrist::walking, 10}});
//   wrist.readings_at(seconds).acceleration
//
// In the reference frame, x points north and z up. A device whose frame has the same orientation lies on its back. See
// hub/sensors/samples.h for the device's axes.
#pragma once
#include <vector>

#include "common/types.h"

namespace soc {

struct Vector {
  double x = 0, y = 0, z = 0;
};
struct Quaternion {  // a unit quaternion that rotates from the device frame to the reference frame
  double x = 0, y = 0, z = 0, w = 1;
};

struct WatchPlacement {  // how the watch is worn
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
    climbing_stairs,  // stairs
    descending_stairs,
    forward,     // the hand moves to the handlebar of a bicycle
    cycling,     // the road causes vibrations
    exercising,  // the arm pushes and pulls
    fidgeting,   // small movements, as at a desk
    tumbling,    // the wearer falls hard on a hand, then lies still and breathes
  };
  struct MovementPhase {
    Movement movement;
    double seconds;
    double pace = 1, strength = 1;  // as multiples of the usual values
  };
  struct Pose {
    Vector position;  // metres
    Quaternion orientation;
  };
  struct Readings {       // in the device's frame
    Vector acceleration;  // in g; (0, 0, -1) for a device that rests on its back, 0 in free fall
    Vector rotation;      // radians a second
    Vector field;         // microtesla
    double pressure;      // pascals
  };

  explicit Wrist(std::vector<MovementPhase> phases = {}, double start = 0, WatchPlacement worn = {});

  // Returns the pose at a time in seconds. The wrist is at rest before the first and after the last phase.
  Pose pose(double time) const;
  Readings readings_at(double time) const;
  Movement movement(double time) const;
  u32 step_count(double time) const;  // number of steps since the start

 private:
  std::vector<MovementPhase> phases_;
  // These vectors have an element for the start of each phase, and one for the end of the last phase.
  std::vector<Pose> poses_;     // relative to the floor on which the wearer stands
  std::vector<double> floors_;  // height of this floor, in metres
  double start_;                // start time of the first phase, in seconds
  WatchPlacement placement_;
};

Vector operator+(Vector a, Vector b);
Vector operator-(Vector a, Vector b);
Vector operator*(double s, Vector v);
double norm(Vector v);
Quaternion operator*(Quaternion a, Quaternion b);
Quaternion inverse(Quaternion q);
// Returns the rotation around the vector's direction; its length is the angle in radians.
Quaternion to_quaternion(Vector rotation);
Vector rotation_vector(Quaternion q);  // inverse of `to_quaternion`
Vector rotate(Quaternion q, Vector v);

}  // namespace soc
