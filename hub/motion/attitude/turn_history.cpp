#include "hub/motion/attitude/turn_history.h"

void AttitudeHistory::add(Vector3 rotation, u64 time) {
  constexpr u64 kSpacing = 30'000;
  attitude_ = quatCompose(quatFromRotationVector(rotation), attitude_);
  if (time - last_ < kSpacing) return;
  last_ = time;
  attitudes_.push(attitude_);
  if (!attitudes_.is_full()) return;
  const QVRQuaternion back = quatConjugate(attitude_);
  cosine_ = 1;
  for (u32 i = 0; i < attitudes_.count(); ++i)
    cosine_ = std::min(cosine_, quatCompose(attitudes_.at(i), back).w);
}
