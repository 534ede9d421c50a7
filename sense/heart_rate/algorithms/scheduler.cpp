// Connects the scheduler to the optical software in sense/optical. It runs together with each heart-rate algorithm.
#include "sense/heart_rate/scheduler/scheduler.h"

#include "sense/heart_rate/algorithms/frames.h"
#include "sense/heart_rate/algorithms/settings.h"
#include "sense/heart_rate/device/mode.h"
#include "sense/platform/timebase.h"

namespace {
u32 telurix_scheduler_start() {
  heart_rate_scheduler.start();
  return 0;
}
u32 telurix_scheduler_stop() {
  heart_rate_scheduler.stop();
  return 0;
}

u32 telurix_alg_scheduler(const AlgorithmInput& input) {
  heart_rate_scheduler.begin_frame();
  const u32 running = input.context.running;
  const u32 rate = input.samples[0].rate;
  HeartRateScheduler::Input source{.frame_time = input.head.time,
                                   .sample_period = rate ? sensing_second / rate : 0};
  if (has_algorithm(running, kDrossel)) {
    source.kind = kDrosselSpotMeasurement;
    source.elapsed = drossel_elapsed_seconds();
  } else if (has_algorithm(running, kBandPass)) {
    source.kind = kGapFillingMeasurement;
  } else if (has_algorithm(running, kTachogram)) {
    source.kind = kTachogramSpotMeasurement;
    source.elapsed = tachogram_elapsed_time();
    if (!source.elapsed) return HeartRateScheduler::kNoInput;
  } else if (has_algorithm(running, kVarianceArbiter) && arbiter_result.kind != ArbiterResult::kNone) {
    source.result = &arbiter_result;
  } else {
    return HeartRateScheduler::kNoInput;
  }
  return heart_rate_scheduler.step(source);
}
}  // namespace

constinit optical_alg_desc heart_rate_scheduler_algorithm{.alg_id = kHeartRateScheduler,
                                                          .process_companion = telurix_alg_scheduler,
                                                          .start = telurix_scheduler_start,
                                                          .stop = telurix_scheduler_stop};
