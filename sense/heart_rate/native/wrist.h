// Generates optical frames for an algorithm from a simulated wrist. All channels show the same pulse.
#pragma once
#include <vector>

#include "sense/heart_rate/native/pulse.h"
#include "sense/optical/algorithm.h"
#include "sense/platform/timebase.h"

class SimulatedWrist {
 public:
  explicit SimulatedWrist(u16 rate) : rate(rate) {
    for (u32 code = 0; code < 40; ++code) add_sample(static_cast<u16>(code));
    add_sample(92);
    add_sample(94);
    head.time = 1'000'000;
  }

  // Runs the algorithm with frames for the given time.
  void run(optical_alg_desc& algorithm, float seconds) {
    for (u32 i = 0; i < static_cast<u32>(seconds * rate); ++i) {
      head.time += sensing_second / rate;
      set_reflected_light(pulse.reflected_light_share_after(1. / rate));
      const AlgorithmInput input{head, samples, codes, motion, 0, context};
      results.push_back(algorithm.process(input));
      head.number = (head.number + 1) & 0xFFFF;
      for (OpticalSample& sample : samples)
        sample.status &= static_cast<u16>(~(kFrameStartsHeartRateMode | kFrameRestarted));
    }
  }
  void begin() {
    for (OpticalSample& sample : samples) sample.status |= kFrameStartsHeartRateMode;
  }
  void add_sample_status(u16 status) {
    for (OpticalSample& sample : samples) sample.status |= status;
  }

  const u16 rate;
  SimulatedPulse pulse;
  FrameSection head{};
  FrameContext context{};
  std::vector<MotionSample> motion{5, MotionSample{.present = 1, .x = 65536}};
  std::vector<OpticalSample> samples;
  std::vector<u16> codes;
  std::vector<u32> results;

 private:
  void add_sample(u16 code) {
    codes.push_back(code);
    samples.push_back({.rate = rate,
                       .status = kFrameHasMotion | kFrameIsForAlgorithm,
                       .flags = kSampleValid,
                       .current = 50,
                       .gain = 1});
  }
  void set_reflected_light(float light) {
    constexpr s32 kDark = 20'000;
    const s32 lit = kDark + static_cast<s32>(2'000'000 * light);
    for (OpticalSample& sample : samples) {
      sample.value = kLitValueIsFirst ? lit : kDark;
      sample.second_value = kLitValueIsFirst ? kDark : lit;
    }
  }
};
