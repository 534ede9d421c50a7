#include "tools/make_wake_model/examples.h"

#include "hub/motion/native/wearer.h"

using soc::Wrist;

const std::vector<Activity> kActivities = {
    {"on a table", Wrist::still, Wrist::still, 0.1, 0, 0},
    {"arm rests", Wrist::still, Wrist::fidgeting, 0.15, 0.1, 0.8},
    {"arm hangs", Wrist::lowered, Wrist::fidgeting, 0.2, 0, 1},
    {"typing", Wrist::forward, Wrist::fidgeting, 0.25, 0.3, 1.5},
    {"walking", Wrist::lowered, Wrist::walking, 0.18, 0.65, 1.35},
    {"upstairs", Wrist::lowered, Wrist::climbing, 0.02, 0.65, 1.35},
    {"downstairs", Wrist::lowered, Wrist::descending, 0.02, 0.65, 1.35},
    {"running", Wrist::lowered, Wrist::running, 0.01, 0.65, 1.35},
    {"running, arms bent", Wrist::forward, Wrist::running, 0.02, 0.65, 1.35},
    {"cycling", Wrist::forward, Wrist::cycling, 0.03, 0.65, 1.35},
    {"exercise", Wrist::forward, Wrist::exercising, 0.01, 0.65, 1.35},
    {"exercise, arm raised", Wrist::raised, Wrist::exercising, 0.01, 0.65, 1.35},
};

double Scene::seconds() const {
  double seconds = 0;
  for (const Wrist::Phase& phase : phases) seconds += phase.seconds;
  return seconds;
}

void Scene::play(const std::function<void(const Moment&)>& take) const {
  constexpr double kStart = 2.5;  // until the activity has begun, and the longest window is full
  MotionStatistics150 statistics;
  std::mt19937 random(seed);
  std::normal_distribution<double> error(0, noise);
  u32 samples = 0;
  Wearer wearer(phases, seed, {soc::WatchPlacement::right, soc::WatchPlacement::left});
  wearer.live(seconds(), [&](const Wearer::Sample& sample) {
    const u32 points = MotionStatistics150::kRate / rate;
    if (++samples % points) return;
    const auto [x, y, z] = sample.acceleration;
    const soc::Vector felt =
        soc::rotate(tilt, {x, y, z}) + soc::Vector{error(random), error(random), error(random)};
    // If the watch is on the right wrist and the crown is on the left, the detector inverts y, so that the model
    // receives the same values from both wrists and with the crown on either side.
    statistics.interpolate(
        {static_cast<float>(felt.x), static_cast<float>(-felt.y), static_cast<float>(felt.z)}, points);
    const double now = static_cast<double>(sample.time) / 1e6;
    if (now < kStart) return;
    const bool looks = now >= (raise + look) / 2 && now < lower, moves = now >= raise && now < lowered;
    take({statistics.features(),
          looks   ? GazeDirection::on_watch
          : moves ? GazeDirection::moving
                  : GazeDirection::away,
          sample.time});
  });
}

namespace {
class Person {
 public:
  explicit Person(u32 number) : random_(number) {}

  Scene make_scene(u32 number) {
    const Activity& activity = kActivities[number];
    const bool is_worn = activity.movement != Wrist::still;
    Scene scene{.activity = number,
                .phases = {{activity.posture, 1}, continue_activity(activity)},
                .tilt = is_worn ? strap_ * tilted(0.1) : tilted(0.03),
                .noise = noise_,
                .rate = kRates[random_() % std::size(kRates)],
                .seed = static_cast<u32>(random_())};
    if (!is_worn) return scene;
    if (random_() % 3)
      add_look(activity, scene);
    else  // the arm moves for another reason
      scene.phases.insert(scene.phases.end(),
                          {{random_() % 2 ? Wrist::forward : Wrist::lowered, between(0.5, kMaxMoveTime)},
                           {Wrist::fidgeting, between(3, 10), pace_, between(0, 0.8)}});
    // The simulated arm cannot return to its first posture.
    if (activity.posture != Wrist::still)
      scene.phases.insert(scene.phases.end(),
                          {{activity.posture, between(0.5, kMaxMoveTime)}, continue_activity(activity)});
    return scene;
  }

 private:
  static constexpr double kMaxMoveTime = 1.2;  // duration of a change of posture, in seconds
  static constexpr u32 kRates[] = {100, 100, 50, 25};

  double between(double least, double most) { return std::uniform_real_distribution(least, most)(random_); }
  soc::Quaternion tilted(double spread) {  // in radians
    std::normal_distribution<double> angle(0, spread);
    return soc::turn({angle(random_), angle(random_), angle(random_)});
  }
  Wrist::Phase continue_activity(const Activity& activity) {
    return {activity.movement, between(5, 15), pace_ * between(0.95, 1.05),
            between(activity.min_strength, activity.max_strength)};
  }
  void add_look(const Activity& activity, Scene& scene) {
    const bool walks = activity.movement == Wrist::walking;
    const Wrist::Phase raise{Wrist::raised, between(0.5, kMaxMoveTime)};
    const Wrist::Phase hold{walks ? Wrist::walking : Wrist::fidgeting, between(3, 10), pace_,
                            walks ? between(0.2, 0.5) : between(0, 0.8)};
    scene.raise = scene.seconds();
    scene.look = scene.raise + raise.seconds;
    scene.lower = scene.look + hold.seconds;
    scene.lowered = scene.lower + kMaxMoveTime;
    scene.phases.insert(scene.phases.end(), {raise, hold});
  }

  std::mt19937 random_;
  const soc::Quaternion strap_ = tilted(0.07);
  const double pace_ = between(0.88, 1.12), noise_ = between(0.001, 0.01);
};
}  // namespace

std::vector<Scene> make_day(u32 person) {
  constexpr double kFrequent = 0.15;
  Person wearer(person);
  std::vector<Scene> scenes;
  for (u32 activity = 0; activity < kActivities.size(); ++activity)
    for (u32 i = 0; i < (kActivities[activity].share >= kFrequent ? 6 : 2); ++i)
      scenes.push_back(wearer.make_scene(activity));
  return scenes;
}
