#include "tools/make_wake_model/examples.h"

#include <cmath>
#include <numbers>
#include <random>

#include "hub/sensors/wake/model.h"

using soc::Quaternion, soc::Vector, soc::Wrist;

// The weights are results of experiments. Without them, watches that nobody wears wake the host more often. Before
// changing them, note that too much weight for these watches makes the model ignore looks with a perfectly still arm.
const std::vector<Activity> kActivities = {
    {"not worn, flat", 0.02, 2, 2, Activity::flat, Wrist::still, Wrist::still, 0, 0},
    {"not worn, tilted", 0.03, 6, 3, Activity::tilted, Wrist::still, Wrist::still, 0, 0},
    {"on a charger", 0.04, 2, 2, Activity::on_charger, Wrist::still, Wrist::still, 0, 0},
    {"in a bag", 0.01, 6, 4, Activity::in_bag, Wrist::still, Wrist::walking, 0.3, 1},
    {"arm rests, display up", 0.15, 6, 1, Activity::on_wrist, Wrist::still, Wrist::fidgeting, 0, 0.8},
    {"arm hangs", 0.2, 6, 1, Activity::on_wrist, Wrist::lowered, Wrist::fidgeting, 0, 1},
    {"typing", 0.25, 6, 1, Activity::on_wrist, Wrist::forward, Wrist::fidgeting, 0.3, 1.5},
    {"walking", 0.18, 6, 2.5f, Activity::on_wrist, Wrist::lowered, Wrist::walking, 0.65, 1.35},
    {"upstairs", 0.02, 2, 2, Activity::on_wrist, Wrist::lowered, Wrist::climbing_stairs, 0.65, 1.35},
    {"downstairs", 0.02, 2, 2, Activity::on_wrist, Wrist::lowered, Wrist::descending_stairs, 0.65, 1.35},
    {"running", 0.01, 2, 1, Activity::on_wrist, Wrist::lowered, Wrist::running, 0.65, 1.35},
    {"running, arms bent", 0.02, 2, 1, Activity::on_wrist, Wrist::forward, Wrist::running, 0.65, 1.35},
    {"cycling", 0.03, 2, 1, Activity::on_wrist, Wrist::forward, Wrist::cycling, 0.65, 1.35},
    {"exercise", 0.01, 2, 1, Activity::on_wrist, Wrist::forward, Wrist::exercising, 0.65, 1.35},
    {"exercise, arm raised", 0.01, 2, 2, Activity::on_wrist, Wrist::raised, Wrist::exercising, 0.65, 1.35},
};

namespace {
// Returns a rotation between two others. `part` rises from 0 to 1.
Quaternion interpolate(const Quaternion& from, const Quaternion& to, double part) {
  return from * soc::to_quaternion(part * part * (3 - 2 * part) * rotation_vector(inverse(from) * to));
}
}  // namespace

void Scene::play(const std::function<void(const Moment&)>& take) const {
  std::vector<Wrist::MovementPhase> movements;
  for (const MovementPhase& phase : phases) movements.push_back(phase.movement);
  const Wrist wrist(movements, 0, {soc::WatchPlacement::right, soc::WatchPlacement::left});

  AccelerationStatistics statistics;
  std::mt19937 random(seed);
  std::normal_distribution<double> error(0, noise);
  const u64 interval = 1'000'000 / rate;
  auto phase = phases.begin();
  auto period = periods.begin();
  Quaternion turn = phase->turn;
  double phase_start = 0;
  for (u64 time = interval;; time += interval) {
    const double now = static_cast<double>(time) / 1e6;
    while (now >= period->end)
      if (++period == periods.end()) return;
    while (now >= phase_start + phase->movement.seconds && phase + 1 != phases.end()) {
      phase_start += phase->movement.seconds;
      turn = phase++->turn;
    }
    const double part = (now - phase_start) / phase->movement.seconds;
    const Vector felt = rotate(interpolate(turn, phase->turn, part), wrist.readings_at(now).acceleration) +
                        Vector{error(random), error(random), error(random)};
    // If the watch is on the right wrist and the crown is on the left, the detector inverts y, so that the model
    // receives the same values from both wrists and with the crown on either side.
    statistics.interpolate(
        {static_cast<float>(felt.x), static_cast<float>(-felt.y), static_cast<float>(felt.z)},
        AccelerationStatistics::kRate / rate);
    take({statistics.features(), *period, time});
  }
}

namespace {
// With a probability in these ranges, the policy decides correctly. The model only receives the last 1.5 seconds, but
// the policy waits for 2 seconds before it wakes the host. By then, a look does not differ from an arm that has always
// rested in the same position. In both cases, the policy should keep its state.
constexpr double kModelWindow = 1.5;
constexpr WakePolicy kPolicy;
constexpr ProbabilityRange kAnyRange{0, 1}, kChangeToActiveRange{kPolicy.upper, 1},
    kStayActiveRange{kPolicy.lower, 1}, kKeepStateRange{kPolicy.lower, kPolicy.upper},
    kStayIdleRange{0, kPolicy.upper}, kChangeToIdleRange{0, kPolicy.lower};

class Person {
 public:
  explicit Person(u32 number) : random_(number) {}

  Scene make_scene(u32 number) {
    const Activity& activity = kActivities[number];
    scene_ = {.activity = number,
              .noise = noise_,
              .rate = kSampleRates[random_() % std::size(kSampleRates)],
              .seed = static_cast<u32>(random_())};
    end_ = 0;
    worn_ = strap_ * tilted(0.1);
    if (activity.place == Activity::on_wrist)
      interrupt_activity(activity);
    else
      take_watch_off(activity);
    return scene_;
  }

 private:
  static constexpr double kMaxMoveTime = 1.2;            // duration of a change of posture, in seconds
  static constexpr double kMinMovementDuration = 0.001;  // ends before the first sample
  static constexpr u32 kSampleRates[] = {100, 100, 50, 25};

  double random_between(double least, double most) {
    return std::uniform_real_distribution(least, most)(random_);
  }
  Quaternion tilted(double spread) {  // in radians
    std::normal_distribution<double> angle(0, spread);
    return soc::to_quaternion({angle(random_), angle(random_), angle(random_)});
  }

  // Adds a period after the previous one.
  void add_period(double seconds, GazeDirection gaze, ProbabilityRange wanted) {
    scene_.periods.push_back({end_ += seconds, gaze, wanted});
  }
  void add(const Wrist::MovementPhase& phase, const Quaternion& turn) {
    scene_.phases.push_back({phase, turn});
  }

  // The wearer interrupts the activity once.
  void interrupt_activity(const Activity& activity) {
    constexpr double kMaxTilt = 0.9;
    take_posture(activity, kMinMovementDuration, random_between(0, kMaxTilt));
    add_period(kMinMovementDuration + continue_activity(activity), GazeDirection::away, kStayIdleRange);
    if (random_() % 3)
      look_at_watch(activity);
    else
      move();
    const double change = random_between(0.5, kMaxMoveTime);
    take_posture(activity, change, 0);
    if (scene_.has_look) {
      add_period(kMaxMoveTime, GazeDirection::moving, kAnyRange);
      add_period(kModelWindow, GazeDirection::moving, kChangeToIdleRange);
    } else {
      add_period(kMaxMoveTime + kModelWindow, GazeDirection::away, kChangeToIdleRange);
    }
    add_period(change + continue_activity(activity) - kMaxMoveTime - kModelWindow, GazeDirection::away,
               kStayIdleRange);
  }

  // `tilt` turns the display of a resting arm towards the wearer's face, in radians.
  void take_posture(const Activity& activity, double seconds, double tilt) {
    if (activity.posture == Wrist::still)
      add({Wrist::forward, seconds},
          worn_ * soc::to_quaternion({tilt, 0, 0}) * orientation_with_hand_ahead());
    else
      add({activity.posture, seconds}, worn_);
  }
  double continue_activity(const Activity& activity) {
    const double seconds = random_between(5, 15);
    add({activity.movement, seconds, pace_ * random_between(0.95, 1.05),
         random_between(activity.min_strength, activity.max_strength)},
        scene_.phases.back().turn);
    return seconds;
  }

  void look_at_watch(const Activity& activity) {
    constexpr double kNoticed = 0.3;
    const double raise = random_between(0.5, kMaxMoveTime), hold = random_between(3, 10);
    add({Wrist::raised, raise, 1, random_between(0.5, 3)}, worn_);
    if (activity.movement == Wrist::walking)
      add({Wrist::walking, hold, pace_, random_between(0.2, 0.5)}, worn_);
    else if (random_() % 8)
      add({Wrist::fidgeting, hold, pace_, random_between(0, 0.8)}, worn_);
    else
      add({Wrist::still, hold}, worn_);
    add_period(raise / 2, GazeDirection::moving, kAnyRange);
    add_period(raise / 2 + kNoticed, GazeDirection::on_watch, kChangeToActiveRange);
    add_period(kModelWindow - kNoticed, GazeDirection::on_watch, kStayActiveRange);
    add_period(hold - kModelWindow, GazeDirection::on_watch, kKeepStateRange);
    scene_.has_look = true;
  }

  // The arm moves for another reason.
  void move() {
    const double change = random_between(0.5, kMaxMoveTime), hold = random_between(3, 10);
    add({random_() % 2 ? Wrist::forward : Wrist::lowered, change}, worn_);
    add({Wrist::fidgeting, hold, pace_, random_between(0, 0.8)}, worn_);
    add_period(change + kModelWindow, GazeDirection::away, kChangeToIdleRange);
    add_period(hold - kModelWindow, GazeDirection::away, kStayIdleRange);
  }

  // In two thirds of the scenes, the watch is taken off first. In the others, it has always been there.
  void take_watch_off(const Activity& activity) {
    const Quaternion lies = inverse(orientation(activity.place)) * orientation_with_hand_ahead();
    double change = kMinMovementDuration;
    if (random_() % 3) {
      const double worn = random_between(3, 6);
      add({random_() % 2 ? Wrist::forward : Wrist::lowered, kMinMovementDuration}, worn_);
      add({Wrist::fidgeting, worn, pace_, random_between(0, 1)}, worn_);
      add_period(worn + kMinMovementDuration, GazeDirection::away, kStayIdleRange);
      change = random_between(1, 3);
      add_period(change + kModelWindow, GazeDirection::away, kChangeToIdleRange);
    }
    add({Wrist::forward, change}, lies);
    const double seconds = random_between(10, 20);
    add({activity.movement, seconds, pace_, random_between(activity.min_strength, activity.max_strength)},
        lies);
    add_period(seconds - kModelWindow, GazeDirection::away, kStayIdleRange);
  }
  // Returns the orientation of a watch that nobody wears.
  Quaternion orientation(Activity::WatchPlace place) {
    constexpr double kPi = std::numbers::pi;
    const double direction = random_between(-kPi, kPi);
    switch (place) {
      case Activity::tilted:
        return soc::to_quaternion(random_between(0.1, 0.9) *
                                  Vector{std::cos(direction), std::sin(direction), 0});
      case Activity::on_charger:
        return soc::to_quaternion({random_() % 2 ? kPi / 2 : -kPi / 2, 0, 0}) * tilted(0.1);
      case Activity::in_bag: return tilted(2);
      default: return soc::to_quaternion({random_() % 2 ? kPi : 0, 0, 0}) * tilted(0.03);
    }
  }
  // Returns the orientation of the simulated wrist while the hand is ahead.
  static Quaternion orientation_with_hand_ahead() {
    return Wrist({{Wrist::forward, 1}}, 0, {soc::WatchPlacement::right, soc::WatchPlacement::left})
        .pose(1)
        .orientation;
  }

  std::mt19937 random_;
  const Quaternion strap_ = tilted(0.07);
  const double pace_ = random_between(0.88, 1.12), noise_ = random_between(0.001, 0.01);
  Scene scene_;
  double end_ = 0;
  Quaternion worn_;
};
}  // namespace

std::vector<Scene> make_scenes_of_day(u32 person) {
  Person wearer(person);
  std::vector<Scene> scenes;
  for (u32 activity = 0; activity < kActivities.size(); ++activity)
    for (u32 i = 0; i < kActivities[activity].scenes; ++i) scenes.push_back(wearer.make_scene(activity));
  return scenes;
}
