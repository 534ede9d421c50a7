#include "display/ambient_light/ramps.h"

#include <algorithm>

float LTQRamp::at(u64 elapsed) const {
  if (elapsed >= duration) return end;
  return start + (end - start) * static_cast<float>(elapsed) / static_cast<float>(duration);
}

void ActiveRamps::add(LTQRamp ramp, u64 now) {
  const auto same =
      std::ranges::find(ramps_, ramp.owner, [](const Running& other) { return other.ramp.owner; });
  if (same == ramps_.end())
    ramps_.push_back({std::move(ramp), now});
  else
    *same = {std::move(ramp), now};
}

void ActiveRamps::step(u64 now) {
  const auto is_over = [now](const Running& running) {
    return now - running.start_time >= running.ramp.duration;
  };
  for (const Running& running : ramps_) {
    const u64 elapsed = now - running.start_time;
    running.ramp.step(running.ramp.at(elapsed), is_over(running) ? 0 : running.ramp.duration - elapsed);
  }
  std::erase_if(ramps_, is_over);
}
