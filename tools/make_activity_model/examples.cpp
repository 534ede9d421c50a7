#include "tools/make_activity_model/examples.h"

#include <memory>

#include "hub/motion/native/wearer.h"

namespace {
using soc::Wrist;

constexpr struct {
  ActivityCode code;
  Wrist::Movement posture, movement;
} kMovements[] = {
    {kStill, Wrist::raised, Wrist::still},
    {kStill, Wrist::lowered, Wrist::still},
    {kLightMovement, Wrist::raised, Wrist::fidgeting},
    {kLightMovement, Wrist::lowered, Wrist::fidgeting},
    {kLightMovement, Wrist::forward, Wrist::fidgeting},
    {kWalking, Wrist::lowered, Wrist::walking},
    {kWalking, Wrist::lowered, Wrist::climbing_stairs},
    {kWalking, Wrist::lowered, Wrist::descending_stairs},
    {kRunning, Wrist::lowered, Wrist::running},
    {kRunning, Wrist::forward, Wrist::running},
    {kCycling, Wrist::forward, Wrist::cycling},
    {kExercise, Wrist::forward, Wrist::exercising},
    {kExercise, Wrist::raised, Wrist::exercising},
};

struct FeatureCollector {
  QVRMotionFrontEnd front_end;
  QVRActivityFeatureExtractor extractor{front_end};
  SpectrumConsumers consumers;

  // Requests all spectra, since the extractor only processes spectra that some consumer requests.
  struct : QVRSpectrumConsumer {
    bool wantsRate(u32) const override { return true; }
    void consumeSpectra(const QVRSpectra&) override {}
  } curious;
};

void add_examples(const ActivityRecording& performance, std::vector<Example>& examples) {
  constexpr double kSeconds = 40;
  const auto observer = std::make_unique<FeatureCollector>();
  observer->extractor.attach(observer->consumers);
  observer->consumers.attach(observer->curious);
  std::array<Vector3, QVRMotionFrontEnd::kBatchSize> batch;
  u32 samples = 0;
  // The features do not depend on the arm, but another arm would change the last digits of the generated model.
  Wearer wearer(performance.phases, performance.noise_seed,
                {soc::WatchPlacement::right, soc::WatchPlacement::left});
  wearer.simulate(kSeconds, [&](const Wearer::Sample& sample) {
    observer->extractor.add_magnetometer(sample.field);
    batch[samples++ % batch.size()] = sample.acceleration;
    if (samples % batch.size()) return;
    observer->front_end.processBatch(batch, sample.time);
    if (samples % 256 || samples < 1024) return;  // skip the start, in which the movement has not begun
    QVR_distribute_spectra(observer->front_end, observer->consumers);
    examples.push_back({performance.code, observer->extractor.compute()});
  });
}
}  // namespace

std::vector<ActivityRecording> make_activity_recordings(u32 people, u32 seed) {
  std::vector<ActivityRecording> performances;
  std::mt19937 random(seed);
  const auto about_one = [&](double spread) {
    return std::uniform_real_distribution<double>(1 - spread, 1 + spread)(random);
  };
  for (u32 person = 0; person < people; ++person)
    for (const auto [code, posture, movement] : kMovements)
      performances.push_back({code,
                              {{posture, 1}, {movement, 60, about_one(0.12), about_one(0.35)}},
                              static_cast<u32>(random())});
  return performances;
}

std::vector<Example> make_examples(u32 seed) {
  constexpr u32 kPeople = 12;
  std::vector<Example> examples;
  for (const ActivityRecording& performance : make_activity_recordings(kPeople, seed))
    add_examples(performance, examples);
  return examples;
}
