#include "tools/make_touch_weights/frames.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "soc/sense/touch_glass.h"

// Returns a value whose logarithm is evenly distributed.
double FrameSource::magnitude(double least, double most) {
  return std::exp(random_between(std::log(least), std::log(most)));
}

// Fingers can also touch the glass beyond its outermost nodes.
soc::Finger FrameSource::touch(double min_force, double max_force) {
  constexpr double kBeyond = 2;
  return {random_between(-kBeyond, (kCleanGlassColumnCount - 1) * pitch_ + kBeyond),
          random_between(-kBeyond, (kCleanGlassRowCount - 1) * pitch_ + kBeyond),
          magnitude(min_force, max_force)};
}

std::vector<soc::Finger> FrameSource::touches() {
  constexpr double kLightest = 0.5, kFirmest = 3, kClosest = 10;
  const double kind = random_between(0, 1);
  if (kind < 0.25) return {};
  if (kind < 0.3) return {touch(8, 60)};  // a palm
  std::vector<soc::Finger> fingers{touch(kLightest, kFirmest)};
  if (kind < 0.4) {  // a thumb, which is longer than a finger
    const double angle = random_between(0, std::numbers::pi), length = random_between(2, 5);
    const auto [x, y, force] = fingers[0];
    fingers.push_back({x + length * std::cos(angle), y + length * std::sin(angle), force});
  }
  const u32 count = kind < 0.8 ? 0 : kind < 0.94 ? 2 : 3;
  while (fingers.size() < count) {
    const soc::Finger next = touch(kLightest, kFirmest);
    if (std::ranges::all_of(fingers, [&](const soc::Finger& finger) {
          return std::hypot(finger.x - next.x, finger.y - next.y) > kClosest;
        }))
      fingers.push_back(next);
  }
  return fingers;
}

FramePair FrameSource::next() {
  std::vector<soc::Finger> fingers = touches();
  const double gain = magnitude(0.3, 1.2);  // for dry and moist skin
  FramePair pair{.is_touched = !fingers.empty()};
  soc::TouchGlass glass{.rows = kCleanGlassRowCount,
                        .columns = kCleanGlassColumnCount,
                        .pitch = pitch_,
                        .noise = 0.01,
                        .random = std::mt19937(random_())};
  std::ranges::copy(glass.measure(fingers, gain), pair.clean);

  // Each kind of interference occurs in half of the frames.
  const auto strength = [&](double most) { return random_between(-1, 1) < 0 ? 0 : random_between(0, most); };
  glass.noise = magnitude(2, 25);
  glass.interference.lines = strength(40);
  glass.interference.charger = strength(80);
  glass.interference.drift = strength(20);
  glass.interference.spikes = strength(200);
  constexpr double kWet = 0.1;
  if (random_between(0, 1) < kWet) fingers.push_back(touch(0.001, 0.01));  // a drop of water
  std::ranges::copy(glass.measure(fingers, gain), pair.noisy);
  return pair;
}
