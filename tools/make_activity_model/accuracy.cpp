#include "tools/make_activity_model/accuracy.h"

#include <cstdio>
#include <map>
#include <memory>

#include "hub/motion/activity/aggregate.h"
#include "hub/motion/native/wearer.h"
#include "tools/make_activity_model/examples.h"

namespace {
using soc::WatchPlacement;

struct Score {
  u32 epochs = 0, correct = 0;

  double percent() const { return 100.0 * correct / epochs; }
};

// Compares the activity of each epoch with the real one.
class AccuracyCounter : public ActivityListener {
 public:
  AccuracyCounter(ActivityCode real, Score& score) : real_(real), score_(score) {}

  void on_activity_changed(const ActivityResult& result) override {
    constexpr u64 kSettled = 30 * kSecond;  // cycling is only recognised after eight epochs
    const u64 time = result.state.classifyTime;
    if (time < kSettled || time == last_time_) return;
    last_time_ = time;
    ++score_.epochs;
    score_.correct += is_correct(result.state.activityCode);
  }

 private:
  bool is_correct(u32 code) const {
    if (real_ == kStill) return code & kNotMoving;
    return code == real_ || (real_ == kLightMovement && code == kMoving);
  }

  const ActivityCode real_;
  Score& score_;
  u64 last_time_ = 0;
};

void classify(const ActivityRecording& performance, WatchPlacement worn, Score& score) {
  constexpr double kSeconds = 60;
  AccuracyCounter judge(performance.code, score);
  SpectrumConsumers consumers;
  const auto activity = std::make_unique<QVRActivityAggregate>(judge, consumers);
  activity->set_orientation({worn.arm, worn.crown});
  Wearer wearer(performance.phases, performance.noise_seed, worn);
  wearer.simulate(kSeconds, [&](const Wearer::Sample& sample) {
    activity->add_magnetometer(sample.field);
    activity->add(sample.acceleration, sample.time);
  });
}
}  // namespace

void print_accuracy(u32 seed) {
  constexpr u32 kPeople = 10;
  constexpr std::pair<ActivityCode, const char*> kNames[] = {
      {kStill, "still"},     {kLightMovement, "gentle"}, {kWalking, "walking"},
      {kRunning, "running"}, {kCycling, "cycling"},      {kExercise, "exercise"}};
  const auto performances = make_activity_recordings(kPeople, seed);
  std::fprintf(stderr, "Correctly classified epochs, in percent\n%-22s", "");
  for (const auto& [code, name] : kNames) std::fprintf(stderr, "%9s", name);
  for (const auto arm : {WatchPlacement::left, WatchPlacement::right})
    for (const auto crown : {WatchPlacement::left, WatchPlacement::right}) {
      std::map<ActivityCode, Score> scores;
      for (const ActivityRecording& performance : performances)
        classify(performance, {arm, crown}, scores[performance.code]);
      std::fprintf(stderr, "\n%-5s arm, crown %-5s", arm ? "right" : "left", crown ? "right" : "left");
      for (const auto& [code, name] : kNames) std::fprintf(stderr, "%9.1f", scores[code].percent());
    }
  std::fprintf(stderr, "\n");
}
