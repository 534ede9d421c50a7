// Measures how far the forearm turned up and down around an impact.
#pragma once
#include "hub/motion/fall/impact_record.h"
#include "hub/motion/maths/ring_buffer.h"

struct TiltSample {
  u64 time;
  float degrees;
};
using TiltHistory = QVRRingBuffer<TiltSample, 140>;

void fill_tilt_features(const TiltHistory& history, FallImpactRecord& impact);
