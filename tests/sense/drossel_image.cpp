// image: APPLICATION sense/variants/second_generation/heart_rate/drossel sense/heart_rate/results KERNEL release
// Runs the second generation's heart-rate algorithm on the simulated core.
#include <cmath>

#include "sense/variants/second_generation/heart_rate/drossel/heart_rate.h"
#include "tests/probe.h"
#include "tests/sense/drossel.h"

constinit const u64 sensing_second = 32768;

int main() {
  static DrosselHeartRate algorithm;
  static float light[kDrosselFrames];
  constexpr float kBeats = 84. / 60, kPi = 3.14159265f;  // kBeats: beats per second
  for (u32 i = 0; i < kDrosselFrames; ++i) {
    const float phase = 2 * kPi * kBeats * static_cast<float>(i) / DrosselHeartRate::kFramesPerSecond;
    light[i] = 2e6f * (1 - 0.01f * (std::sin(phase) + 0.3f * std::sin(2 * phase + 1)));
  }

  ArbiterResult result;
  DrosselFrame frame{.time = sensing_second, .dark = 1000};
  report(kFramesBegin);
  for (const float lit : light) {
    frame.time += sensing_second / DrosselHeartRate::kFramesPerSecond;
    frame.lit = lit;
    algorithm.add(frame);
    ++frame.number;
    if (algorithm.result()) result = *algorithm.result();
  }
  report(kFramesEnd);
  report(kHeartRate, result.heart_rate);
  report(kConfidence, result.confidence);
  for (;;) {
  }
}
