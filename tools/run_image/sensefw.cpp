// Shows the image's devices, a finger on the glass or a turn of the crown, the wear detection, and the wearer's heart
// rate: single beats at rest, also with daylight under a loose band, and the continuous rate during a walk and a run.
#include <cmath>
#include <iostream>
#include <utility>

#include "host/sense/heart_rate.h"
#include "host/sense/machine.h"
#include "host/text.h"
#include "sense/heart_rate/protocol.h"
#include "sense/skin_contact/protocol.h"
#include "tools/run_image/crown.h"
#include "tools/run_image/demonstration.h"
#include "tools/run_image/touches.h"

namespace {
using host::print;

void show_devices(host::SensingMachine& machine) {
  std::cout << "These devices have announced themselves:\n";
  host::TableRows rows;
  for (const auto& [interface, device] : machine.host.devices)
    rows.push_back(
        {print("interface %u", interface), device.name, print("%zu properties", device.properties.size())});
  std::cout << host::table(rows);
}

struct HeartRateScene {
  const char* name;
  double pulse;     // in beats per minute
  double daylight;  // relative to the sensor's own light
};
constexpr soc::Time kSettlingTime = 5 * soc::kSecond, kSceneLength = 7 * soc::kSecond;
constexpr HeartRateScene kBeatsAtRest[] = {
    {"in the morning", 62, 0.02},
    {"after a run", 140, 0.02},
    {"after a run, with a loose band", 140, 0.6},
    {"in the evening", 75, 0.02},
};

struct Activity {
  const char* name;
  soc::Wrist::Movement movement;
  double pulse;  // that the heart approaches, in beats per minute
};
constexpr Activity kDayActivities[] = {{"rests", soc::Wrist::still, 62},
                                       {"walks", soc::Wrist::walking, 98},
                                       {"runs", soc::Wrist::running, 148},
                                       {"rests", soc::Wrist::still, 80}};

void start_light_sensor(host::SensingMachine& machine) {
  ignore(machine.host.set(kComm, kSetWakeMode, {kWakeByNotification}).status);
  ignore(machine.host.trigger(kOptical));
  machine.session.run_for(50 * soc::kMillisecond);
}

// Returns the time until the device reports the new state.
double seconds_until_wear_report(host::SensingMachine& machine, bool is_worn) {
  constexpr soc::Time kTimeout = 20 * soc::kSecond;
  bool is_reported = false;
  machine.host.on_report = [&](const host::SensingReport& report) {
    const auto contact = host::decode_report<SkinContactReport>(report, kFerrane);
    is_reported |= contact && contact->result == is_worn;
  };
  const soc::Time start = machine.chip.now();
  machine.session.run_until([&] { return is_reported; }, kTimeout);
  machine.host.on_report = {};
  return static_cast<double>(machine.chip.now() - start) / soc::kSecond;
}

void show_skin_contact(host::SensingMachine& machine) {
  start_light_sensor(machine);
  ignore(machine.host.set(kFerrane, kDeviceModeReportId, {1}).status);
  const double until_on = seconds_until_wear_report(machine, true);
  const double worn = std::exchange(machine.skin.reflectance, 0);
  const double until_off = seconds_until_wear_report(machine, false);
  machine.skin.reflectance = worn;
  std::cout << print(
      "The host hears after %.1f seconds that the watch is worn, and %.1f seconds after it was taken off.\n",
      until_on, until_off);
}

// Measures the share of time that the core has worked since the construction.
class BusyTime {
 public:
  explicit BusyTime(const soc::Core& core) : core_(core), start_(core.now()), busy_(core.busy()) {}
  std::string busy_percentage() const {
    return print("%.2f %%",
                 100 * static_cast<double>(core_.busy() - busy_) / static_cast<double>(core_.now() - start_));
  }

 private:
  const soc::Core& core_;
  const soc::Time start_, busy_;
};

void show_heart_rate(host::SensingMachine& machine) {
  host::SensingHost& driver = machine.host;

  host::HeartRateMeter meter;
  u32 confirmed = 0, beats = 0;
  double amplitude = 0;
  soc::Time last_beat = 0;
  driver.on_report = [&](const host::SensingReport& report) {
    const auto beat = host::heart_beat(report);
    if (!beat) return;
    last_beat = report.time;
    meter.add(*beat);
    amplitude = beat->amplitude;
    confirmed += beat->is_confirmed;
    ++beats;
  };
  start_light_sensor(machine);
  const BusyTime busy(machine.chip.core);
  ignore(driver.set(kTelurix, kDeviceModeReportId, {kBeatMode}).status);

  std::cout << "The Tachogram follows the heart:\n";
  host::TableRows rows{
      {"", "the heart", "measured", "of the light", "confirmed beats", "the last one after"}};
  for (const HeartRateScene& scene : kBeatsAtRest) {
    machine.skin.pulse = [&](double) { return scene.pulse; };
    machine.skin.daylight = scene.daylight;
    machine.session.run_for(kSettlingTime);
    confirmed = beats = 0;
    meter = {};
    const soc::Time begin = machine.chip.now();
    last_beat = begin;
    machine.session.run_for(kSceneLength);
    const double rate = meter.beats_per_minute();
    rows.push_back({scene.name, print("%.0f/min", scene.pulse), rate ? print("%.1f/min", rate) : "nothing",
                    beats ? print("%.2f %%", amplitude) : "", print("%u of %u", confirmed, beats),
                    print("%.1f s", static_cast<double>(last_beat - begin) / soc::kSecond)});
  }
  driver.on_report = {};
  std::cout << host::table(rows);
  std::cout << "The core was busy for " << busy.busy_percentage() << " of the time.\n";
}

// The algorithm for the continuous heart rate can run all day, since it needs only a fraction of the light that the
// detection of single beats needs.
void show_continuous_heart_rate(host::SensingMachine& machine) {
  constexpr soc::Time kInterval = 15 * soc::kSecond;
  constexpr double kSeconds = 30;     // duration of each activity
  constexpr double kAdaptation = 10;  // time constant with which the heart follows the activity, in seconds
  constexpr u8 kPulseFilters = 0x6B;  // only the second generation needs this request
  const host::SensingHost::Bytes kForWorkouts{4, 4, 4}, kUsual{0, 4, 1};
  host::HeartRate last{};
  machine.host.on_report = [&](const host::SensingReport& report) {
    if (const auto rate = host::heart_rate(report)) last = *rate;
  };
  start_light_sensor(machine);
  const BusyTime busy(machine.chip.core);
  ignore(machine.host.set(kTelurix, kDeviceModeReportId, {kContinuousMode}).status);
  std::cout << "The continuous algorithm also measures while the wearer moves. Rates with a low confidence "
               "are unreliable:\n";
  host::TableRows rows{{"the wearer", "the heart", "measured", "confidence"}};
  const auto now = [&] { return static_cast<double>(machine.chip.now()) / soc::kSecond; };
  machine.skin.daylight = soc::Skin{}.daylight;
  machine.skin.pulse = [](double) { return kDayActivities[0].pulse; };
  std::vector<soc::Wrist::MovementPhase> phases{{soc::Wrist::lowered, 1}};
  for (const Activity& activity : kDayActivities) phases.push_back({activity.movement, kSeconds});
  machine.start_movements(phases);
  bool was_running = false;
  for (const Activity& activity : kDayActivities) {
    const bool runs = activity.movement == soc::Wrist::running;
    if (std::exchange(was_running, runs) != runs)
      ignore(machine.host.set(kTelurix, kPulseFilters, runs ? kForWorkouts : kUsual).status);
    const double start = now(), before = machine.skin.pulse(start);
    machine.skin.pulse = [=, &activity](double seconds) {
      return activity.pulse + (before - activity.pulse) * std::exp((start - seconds) / kAdaptation);
    };
    while (now() < start + kSeconds) {
      machine.session.run_for(kInterval);
      rows.push_back({activity.name, print("%.0f/min", machine.skin.pulse(now())),
                      last.confidence > 0 ? print("%u/min", last.beats_per_minute) : "nothing",
                      print("%.0f %%", 100 * last.confidence)});
    }
  }
  machine.host.on_report = {};
  std::cout << host::table(rows) << "The core was busy for " << busy.busy_percentage() << " of the time.\n";
}

const std::vector<Scene> kScenesOfFirstGeneration = {
    scene<show_devices>("devices"), scene<show_touches>("touches"), scene<show_skin_contact>("worn"),
    scene<show_heart_rate>("heart"), scene<show_continuous_heart_rate>("day")};
const Demonstration first_generation({"sensefw_wx72", "sensefw_wx73"}, kScenesOfFirstGeneration);

const std::vector<Scene> kScenesOfSecondGeneration = {
    scene<show_devices>("devices"), scene<show_crown>("crown"), scene<show_skin_contact>("worn"),
    scene<show_heart_rate>("heart"), scene<show_continuous_heart_rate>("day")};
const Demonstration second_generation({"sensefw_wx74", "sensefw_wx75", "sensefw_wx76"},
                                      kScenesOfSecondGeneration);
}  // namespace
