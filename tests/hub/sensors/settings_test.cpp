// Sends the same settings to the sensors twice: first in random order while they measure, with older values, pauses and
// suspensions in between, then in the usual order while they are off. They must measure in the same way both times.
//
//   SEEDS=100 build/tests/tests.hub.sensors.settings_test   tries 100 sequences for each inertial sensor
#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <random>
#include <sstream>

#include "common/reader.h"
#include "host/hub/machine.h"
#include "hub/sensors/kinds/motion_sensor.h"
#include "hub/sensors/kinds/pressure.h"
#include "hub/sensors/light/protocol.h"
#include "hub/sensors/samples.h"

namespace {
using Inertial = soc::HubBoardOptions::InertialSensor;
using Value = host::HubMessageData;
using Observations = std::map<std::string, double>;

struct Setting {
  std::string sensor;
  u32 key;
  std::vector<Value> choices;

  bool starts_sensor() const { return key == kReportInterval; }
};
struct ChosenSetting : Setting {
  Value value;
};

template <typename T = u32>
std::vector<Value> choices(std::initializer_list<T> values) {
  std::vector<Value> all;
  for (const T& value : values) all.push_back(host::join(bytes_of(value)));
  return all;
}

double value_of(const host::HubReport& report, const std::string& sensor) {
  Reader reader(report.data);
  if (sensor == "als") return reader.read<HMX_light_sample>().lux;
  if (sensor == "pressure") return reader.read<HMX_pressure_sample>().pressure / 65536.0;
  if (sensor == "sip-temp") return from_q16(reader.read<HMX_temperature_sample>().temperature);
  return from_q16(reader.read<HMX_motion_sample>().z);
}

class Watch {
 public:
  explicit Watch(Inertial chip) : machine_("tests/hub/sensors/settings", {}, {.inertial = chip}) {
    machine_.session.boot();
    const LightCalibration calibration = machine_.board.environment.light.calibration();
    LightCalibration other_gain = calibration;
    other_gain.reference_gain = 0;
    for (const char* const sensor : {"accel", "gyro", "compass", "pressure"}) {
      settings_.push_back({sensor, kReportInterval, choices({0, 10'000, 20'000, 100'000})});
      settings_.push_back({sensor, kLatency, choices({0, 400'000})});
      settings_.push_back({sensor, kRawOutput, choices({0, 1})});
    }
    settings_.push_back({"accel", kRange, choices({8, 16})});
    settings_.push_back({"accel", kIntervalCapped, choices({0, 1})});
    settings_.push_back({"gyro", kRange, choices({500, 2'000})});
    settings_.push_back({"pressure", kPressureCompensationEnabled, choices({0, 1})});
    settings_.push_back({"als", kReportInterval, choices<u16>({0, 43, 200})});
    settings_.push_back({"als", kLightCalibration, choices({calibration, other_gain})});
    settings_.push_back({"sip-temp", kReportInterval, choices({0, 50'000, 200'000})});
    // The sensors need these before their other settings.
    set("als", kLightCalibration, host::join(bytes_of(calibration)));
    set("pressure", kPressureCompensation, host::join(bytes_of(PressureCompensation{})));
  }

  // Chooses a value for each setting, and returns how the sensors measure after the random and after the usual order.
  std::pair<Observations, Observations> compare_orders(u32 seed) {
    random_.seed(seed);
    steps.str({});
    std::vector<ChosenSetting> chosen;
    for (const Setting& setting : settings_) chosen.push_back({setting, draw(setting.choices)});
    std::ranges::shuffle(chosen, random_);
    // Most sequences start the sensors first, so that all other settings arrive during a measurement.
    if (seed % 4) std::ranges::partition(chosen, &Setting::starts_sensor);
    for (u64 i = 0; i < chosen.size(); ++i) {
      const ChosenSetting& later = draw(std::span(chosen).subspan(i));
      set(later.sensor, later.key, draw(later.choices));
      pause(draw(settings_).sensor);
      set(chosen[i].sensor, chosen[i].key, chosen[i].value);
    }
    const Observations in_random_order = observe();

    for (const ChosenSetting& each : chosen)
      if (each.starts_sensor()) set(each.sensor, each.key, Value(each.value.size()));
    std::ranges::partition(chosen, std::not_fn(&Setting::starts_sensor));
    for (const ChosenSetting& each : chosen) set(each.sensor, each.key, each.value);
    return {in_random_order, observe()};
  }

  std::ostringstream steps;  // what the host has sent, for the analysis of a failure

 private:
  template <typename Items>
  const typename Items::value_type& draw(const Items& items) {
    return items[random_() % items.size()];
  }

  void set(const std::string& sensor, u32 key, const Value& value) {
    EXPECT_EQ(machine_.driver.service(sensor).set(key, std::span(value)), IoStatus::ok)
        << sensor << ' ' << key;
    steps << sensor << ' ' << key << " =";
    for (const std::byte byte : value) steps << ' ' << std::to_integer<int>(byte);
    steps << '\n';
  }

  // Lets time pass. The given sensor may be suspended meanwhile, if it supports this.
  void pause(const std::string& sensor) {
    const bool suspends = sensor != "als" && sensor != "sip-temp" && random_() % 4 == 0;
    if (suspends) set(sensor, kSuspended, choices({1})[0]);
    machine_.session.run_for(random_() % 50 * soc::kMillisecond);
    if (suspends) set(sensor, kSuspended, choices({0})[0]);
  }

  Observations observe() {
    constexpr soc::Time kSettleTime = soc::kSecond / 2, kMaxDelay = soc::kSecond / 2;
    soc::Environment& chips = machine_.board.environment;
    const std::pair<const char*, soc::ChipWithFifo&> measuring[] = {{"inertial sensor", *machine_.board.imu},
                                                                    {"compass", chips.compass},
                                                                    {"barometer", chips.bap482},
                                                                    {"light sensor", chips.light}};
    Observations all;
    machine_.session.run_for(kSettleTime);
    for (const Setting& setting : settings_) machine_.driver.service(setting.sensor).reports.clear();
    for (const auto& [name, chip] : measuring)
      chip.on_sample = [&count = all[std::string(name) + ": samples"]](soc::Time) { ++count; };
    const u64 start = machine_.chip.now() / soc::kMicrosecond;
    machine_.session.run_for(soc::kSecond);
    const u64 end = machine_.chip.now() / soc::kMicrosecond;
    for (const auto& [name, chip] : measuring) chip.on_sample = {};
    machine_.session.run_for(kMaxDelay);

    const auto is_measured_now = [&](const host::HubReport& report) {
      return report.time >= start && report.time < end;
    };
    for (const Setting& setting : settings_) {
      if (!setting.starts_sensor()) continue;
      host::HubService& sensor = machine_.driver.service(setting.sensor);
      const auto& reports = sensor.reports;
      all[sensor.name + ": reports"] = static_cast<double>(std::ranges::count_if(reports, is_measured_now));
      if (!reports.empty()) all[sensor.name + ": value"] = value_of(reports.back(), sensor.name);
      if (sensor.name == "als") continue;
      for (const auto& [name, key] : {std::pair(": latency", kLatency), {": batch period", kBatchPeriod}})
        all[sensor.name + name] = Reader(sensor.get(key).data).read<u32>();
    }
    return all;
  }

  host::HubMachine machine_;
  std::vector<Setting> settings_;
  std::mt19937 random_;
};

TEST(SensorSettings, HaveTheSameEffectInAnyOrder) {
  const char* const count = getenv("SEEDS");
  const u32 seeds = count ? static_cast<u32>(std::stoul(count)) : 5;
  u32 seed = 0;
  for (const Inertial chip : {Inertial::bmi284, Inertial::bmi262}) {
    Watch watch(chip);
    for (const u32 end = seed + seeds; seed < end && !HasFailure();) {
      auto [found, expected] = watch.compare_orders(++seed);
      for (const auto& [name, value] : expected) {
        const bool is_count = name.ends_with("reports") || name.ends_with("samples");
        EXPECT_NEAR(found[name], value, (is_count ? 2 : 0.1) + 0.02 * std::abs(value)) << name;
      }
      if (HasFailure()) ADD_FAILURE() << "after sequence " << seed << ":\n" << watch.steps.str();
    }
  }
}
}  // namespace
