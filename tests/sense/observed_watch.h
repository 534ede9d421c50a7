// A watch whose host uses all functions and records the results as numbers, so that two runs can be compared.
#pragma once
#include <iterator>
#include <map>
#include <sstream>

#include "host/sense/crown.h"
#include "host/sense/heart_rate.h"
#include "host/sense/touches.h"
#include "tests/sense/host_steps.h"

class ObservedWatch {
 public:
  using Bytes = host::SensingHost::Bytes;
  using Settings = std::vector<HostSetting>;
  using Observations = std::map<std::string, double>;
  static constexpr CommInterface kDevicesWithModes[] = {kTelurix, kFerrane, kVandrel, kMerva, kKelsund};
  using Modes = std::array<u8, std::size(kDevicesWithModes)>;

  explicit ObservedWatch(const std::string& image) : image_(image), machine_(image) {
    machine_.session.boot();
    machine_.session.run_until([&] { return has(kOptical) && has(kTouch); });
    run_for(200 * soc::kMillisecond);
    set_up();
    run_for(1500 * soc::kMillisecond);
  }

  void perform(const std::vector<HostStep>& steps) {
    for (const HostStep& step : steps) step.perform(machine_);
  }
  void run_for(soc::Time time) { machine_.session.run_for(time); }

  // Repeats a request for some seconds until the device accepts it.
  void set(CommInterface interface, u8 report, const Bytes& data);

  Settings read_settings();
  void restore(const Settings& settings);
  void expect_settings(const Settings& settings);

  void end_tests();  // returns control of the chips to the firmware
  // Limits episodes (short additional measurements) to two seconds. Those of the slow measurements always take 25
  // seconds, so they no longer begin by themselves.
  void shorten_episodes();
  void end_episodes();
  Modes modes();
  void choose(const Modes& modes);  // requests the modes one after the other, with a pause after each

  Observations use_everything();
  Observations observe_modes();
  Observations observe_rest();

  // Requests that no device accepted, and settings that could not be restored.
  std::vector<std::string> refusals;

 private:
  // The first generation has no crown. There, another device uses the crown's interface.
  bool has(CommInterface interface) const {
    return host_.devices.contains(interface) && (interface != kMerva || machine_.crown);
  }
  void set_up();
  void reset_environment();
  void leave_direct_modes();
  void turn_off();

  void observe(const std::string& name, soc::Time time);
  void use(const std::string& name, CommInterface interface, u8 mode, soc::Time settling, soc::Time time);
  void rest(const std::string& name);
  void use_heart_rate();
  void use_skin_contact();
  void set_crown_mode();
  void use_touch();

  const std::string image_;
  host::SensingMachine machine_;
  host::SensingHost& host_ = machine_.host;
  Observations observations_;
};

inline std::string report_name(CommInterface interface, u8 report) {
  std::ostringstream text;
  text << kDeviceNames[interface] << ' ' << std::hex << int{report};
  return text.str();
}

inline void ObservedWatch::set(CommInterface interface, u8 report, const Bytes& data) {
  constexpr int kTries = 30;
  if (interface != kComm && !has(interface)) return;
  for (int i = 0; i < kTries; ++i) {
    if (host_.set(interface, report, data).status == IoStatus::ok) return;
    run_for(100 * soc::kMillisecond);
  }
  refusals.push_back(report_name(interface, report) + " is refused");
}

inline void ObservedWatch::set_up() {
  constexpr u8 kNotices = 0x92;
  set(kComm, kSetWakeMode, {kWakeByNotification});
  set(kComm, kNotices, {1});
  if (image_ == "sensefw_wx72") ignore(host::calibrate_touch(host_));
  for (const auto& [interface, device] : host_.devices) ignore(host_.trigger(interface));
}

// Reads everything that the host can read, write back and read again. Some requests look like settings but do something
// else; they are left out.
inline ObservedWatch::Settings ObservedWatch::read_settings() {
  constexpr struct {
    CommInterface interface;
    u8 first, last;
  } kOthers[] = {{kComm, 0x6F, 0x91},      // can stop the firmware or move its message ring
                 {kComm, 0x93, 0x95},      // crash the second coprocessor, or read memory
                 {kMerva, 0x14, 0x14},     // the exposure, which the firmware adjusts itself
                 {kKelsund, 0x30, 0x30},   // direct access to the chip
                 {kOptical, 0x30, 0x30},   // direct access to the chip
                 {kOptical, 0x22, 0x22}};  // tests of an algorithm
  Settings settings;
  for (u32 place = 0; place < kCommInterfaceCount * 256; ++place) {
    const CommInterface interface { static_cast<u8>(place / 256) };
    const u8 report = static_cast<u8>(place);
    const bool is_other = std::ranges::any_of(kOthers, [&](const auto& other) {
      return other.interface == interface && report >= other.first && report <= other.last;
    });
    if (is_other || (interface != kComm && !has(interface))) continue;
    const auto answer = host_.get(interface, report);
    if (answer.status != IoStatus::ok || answer.data.empty()) continue;
    if (host_.set(interface, report, answer.data).status != IoStatus::ok) continue;
    if (host_.get(interface, report).data == answer.data)
      settings.push_back({interface, report, answer.data});
  }
  return settings;
}

inline void ObservedWatch::reset_environment() {
  machine_.skin = {};
  machine_.touch->scan([](double) { return std::vector<soc::Finger>{}; });
  machine_.touch->is_silent = false;
  machine_.optical_front_end->is_silent = false;
  machine_.always_on.acceleration = [](double) { return host::AlwaysOnProcessor::Acceleration{0, 0, -1}; };
  if (machine_.crown) {
    machine_.crown->hold(false);
    machine_.crown->sensor.is_silent = false;
  }
  run_for(soc::kSecond);
}

inline void ObservedWatch::leave_direct_modes() {
  constexpr u8 kDirect = 0x30, kMeasure = 0x32, kStream = 0x34, kAuxiliaryMeasure = 0x52;
  const auto is_direct = [&](CommInterface interface) {
    return has(interface) && host_.get(interface, kDirect).data == Bytes{1};
  };
  if (is_direct(kOptical)) {
    set(kOptical, kMeasure, {0});
    set(kOptical, kDirect, {0});
  }
  if (!is_direct(kKelsund)) return;
  if (machine_.crown) {
    host_.set(kKelsund, kMeasure, {0});  // refused if the chip does not measure
    run_for(100 * soc::kMillisecond);
    set(kKelsund, kStream, {0});
  } else {
    set(kKelsund, kAuxiliaryMeasure, {0});
  }
  set(kKelsund, kDirect, {0});
}

inline void ObservedWatch::end_tests() {
  constexpr u8 kAlgorithmTest = 0x22, kGainTest = 0x28;
  reset_environment();
  leave_direct_modes();
  if (host_.get(kOptical, kAlgorithmTest).data.at(0)) set(kOptical, kAlgorithmTest, {0, 1});
  set(kOptical, kGainTest, {0, 1, 64, 0, 3, 6, 9, 0, 0, 0});
}

inline void ObservedWatch::turn_off() {
  for (const CommInterface interface : kDevicesWithModes) set(interface, 0, {0});
  run_for(2 * soc::kSecond);
}

inline void ObservedWatch::restore(const Settings& settings) {
  constexpr u8 kGainEpisodes = 0xC0, kHostTime = 0x3F;
  // The optical settings come first: one of them can hold the front end in reset, and until that ends, the firmware
  // cannot control the front end again.
  for (const auto& [interface, report, value] : settings)
    if (interface == kOptical) host_.set(interface, report, value);
  end_tests();
  set(kOptical, kGainEpisodes, {0});
  turn_off();
  host_.set(kOptical, kHostTime, {1, 0, 0, 0, 0, 0, 0, 0, 0});  // the time is only stored while it is used
  // Some settings are refused until others have been restored, so all are set twice.
  for (const auto& [interface, report, value] : settings) host_.set(interface, report, value);
  for (const auto& [interface, report, value] : settings) set(interface, report, value);
  set_up();
  run_for(3 * soc::kSecond);
}

inline void ObservedWatch::expect_settings(const Settings& settings) {
  constexpr u8 kMotionState =
      0x88;  // its last byte says whether the host sets it; otherwise, it follows the wearer
  for (const auto& [interface, report, value] : settings) {
    const Bytes now = host_.get(interface, report).data;
    const bool follows_wearer = interface == kTelurix && report == kMotionState && !value.back();
    if (follows_wearer ? now.empty() || now.back() : now != value)
      refusals.push_back(report_name(interface, report) + " is not restored");
  }
}

// Functions for episodes, which are short additional measurements.

inline void ObservedWatch::shorten_episodes() {
  constexpr u8 kSpotTiming = 0x84, kCheckTiming = 0x92, kChecks = 0x98, kWhenStill = 0xC1,
               kWithEpisodes = 0xC2, kRegular = 0xC3, kAtHighRates = 0xC4, kAtLowRates = 0xC5,
               kSlowEpisodeSpacing = 0x95;
  set(kTelurix, kSpotTiming, {60, 0, 2, 0, 2, 0, 0, 0});
  set(kTelurix, kCheckTiming, {2, 0, 2, 0, 2, 0, 1, 0, 0, 0, 1, 0, 0, 0, 1, 0, 0, 0});
  set(kTelurix, kChecks, {1});
  set(kOptical, kWhenStill, {0xFF, 0xFF, 0xFF, 0, 1, 0, 0, 0, 1, 0, 0, 0, 1, 0, 0, 0, 2, 0, 0, 0});
  set(kOptical, kWithEpisodes, {2, 0, 0, 0});
  set(kOptical, kRegular, {1, 0, 0, 0, 2, 0, 0, 0});
  set(kOptical, kAtHighRates, {0, 1, 1, 2, 0, 0, 0});
  set(kOptical, kAtLowRates, {255, 1, 1, 2, 0, 0, 0});
  set(kVandrel, kSlowEpisodeSpacing, Bytes(24, 0xFF));
}

// Ends all episodes, in which the watch measures more than usual. The firmware starts such an episode if the heart rate
// was unknown for a while (a gap), and ends it only when the host sends its verdict on this gap.
inline void ObservedWatch::end_episodes() {
  constexpr u8 kForcedEpisode = 0x90, kVerdict = 0x9A, kGainEpisodes = 0xC0, kGainClient = 0xC6;
  set(kTelurix, kForcedEpisode, {0, 0});
  set(kOptical, kGainEpisodes, {0});
  set(kOptical, kGainClient, {0});
  run_for(soc::kSecond);
  set(kTelurix, kVerdict, {1});
  run_for(8 * soc::kSecond);
  set(kTelurix, kVerdict, {1});
}

inline ObservedWatch::Modes ObservedWatch::modes() {
  Modes modes{};
  for (u32 i = 0; i < modes.size(); ++i)
    if (has(kDevicesWithModes[i])) modes[i] = host_.get(kDevicesWithModes[i], 0).data.at(0);
  return modes;
}

inline void ObservedWatch::choose(const Modes& modes) {
  for (u32 i = 0; i < modes.size(); ++i) {
    if (!has(kDevicesWithModes[i])) continue;
    set(kDevicesWithModes[i], 0, {modes[i]});
    run_for(soc::kSecond);
  }
}

// Functions that record what the watch does.

inline void ObservedWatch::observe(const std::string& name, soc::Time time) {
  const auto record = [&](const std::string& what, double value) {
    observations_[name + ": " + what] = value;
  };
  host_.reports.clear();
  const soc::Time busy = machine_.chip.core.busy(), start = machine_.chip.now();
  run_for(time);
  record("load", 100. * static_cast<double>(machine_.chip.core.busy() - busy) /
                     static_cast<double>(machine_.chip.now() - start));
  std::map<std::string, int> counts;
  for (const auto& report : host_.reports)
    ++counts["reports " + report_name(report.interface, report.bytes[0])];
  for (const auto& [report, count] : counts) record(report, count);
  record("motion period", machine_.always_on.sample_period());
  const Modes modes = this->modes();
  for (u32 i = 0; i < modes.size(); ++i)
    record("mode of " + std::string(kDeviceNames[kDevicesWithModes[i]]), modes[i]);
}

inline void ObservedWatch::use(const std::string& name, CommInterface interface, u8 mode, soc::Time settling,
                               soc::Time time) {
  if (!has(interface)) return;
  set(interface, 0, {mode});
  run_for(settling);
  observe(name, time);
}

inline void ObservedWatch::rest(const std::string& name) {
  constexpr u8 kLevels = 0xC0, kMeasures = 0x32;
  turn_off();
  observe(name, soc::kSecond);
  observations_[name + ": the front end measures"] = host_.get(kOptical, kMeasures).data.at(0);
  observations_[name + ": level"] = host_.get(kComm, kLevels).data.at(0);
}

inline void ObservedWatch::use_heart_rate() {
  constexpr u8 kBeats = 6, kContinuous = 1, kOthers[] = {7, 8, 5};
  host::HeartRateMeter meter;
  host_.on_report = [&](const host::SensingReport& report) {
    if (const auto beat = host::heart_beat(report)) meter.add(*beat);
  };
  machine_.skin.pulse = [](double) { return 120.; };
  use("beats", kTelurix, kBeats, 2 * soc::kSecond, 3 * soc::kSecond);
  observations_["beats per minute"] = meter.beats_per_minute();
  host_.on_report = {};
  use("continuous heart rate", kTelurix, kContinuous, 2 * soc::kSecond, 10 * soc::kSecond);
  for (const u8 mode : kOthers)
    use("heart rate mode " + std::to_string(mode), kTelurix, mode, 500 * soc::kMillisecond,
        500 * soc::kMillisecond);
}

inline void ObservedWatch::use_skin_contact() {
  use("skin contact", kFerrane, 1, 0, 12 * soc::kSecond);
  machine_.skin.reflectance = 0;
  observe("no skin contact", 3 * soc::kSecond);
  machine_.skin = {};
}

inline void ObservedWatch::set_crown_mode() {
  constexpr u8 kTurns = 1, kOrientation = 2;
  if (!machine_.crown) return;
  int steps = 0;
  host_.on_report = [&](const host::SensingReport& report) {
    if (const auto turn = host::parse_crown_rotation(report)) steps += turn->steps;
  };
  set(kMerva, 0, {kTurns});
  run_for(500 * soc::kMillisecond);
  const double start = static_cast<double>(machine_.chip.now()) / soc::kSecond;
  machine_.crown->sensor.angle = [=](double now) { return 360 * std::clamp(now - start, 0., 1.); };
  observe("crown", 1200 * soc::kMillisecond);
  machine_.crown->sensor.angle = [](double) { return 0.; };
  observations_["crown: steps"] = steps;
  run_for(500 * soc::kMillisecond);
  host_.on_report = {};
  use("orientation", kMerva, kOrientation, soc::kSecond, soc::kSecond);
}

inline void ObservedWatch::use_touch() {
  std::vector<host::Contact> contacts;
  host_.on_report = [&](const host::SensingReport& report) {
    if (const auto touches = host::parse_touches(report))
      contacts.insert(contacts.end(), touches->contacts.begin(), touches->contacts.end());
  };
  machine_.touch->scan([](double) { return std::vector<soc::Finger>{{10, 15}}; });
  observe("touch", 500 * soc::kMillisecond);
  machine_.touch->scan([](double) { return std::vector<soc::Finger>{}; });
  run_for(4 * soc::kSecond);
  host_.on_report = {};
  observations_["touch: contacts"] = static_cast<double>(contacts.size());
  observations_["touch: x"] = contacts.empty() ? 0 : contacts.back().x;
  observations_["touch: y"] = contacts.empty() ? 0 : contacts.back().y;
}

inline ObservedWatch::Observations ObservedWatch::use_everything() {
  constexpr u8 kFrames = 0x05;
  rest("rest");
  use_heart_rate();
  rest("rest after heart rate");
  set(kOptical, kFrames, {0xFF, 0xFF, 0xFF, 0x0F});
  use_skin_contact();
  use("slow measurements", kVandrel, 1, soc::kSecond, soc::kSecond);
  rest("rest after slow measurements");
  use("kelsund", kKelsund, 2, soc::kSecond, soc::kSecond);
  set(kTelurix, 0, {1});
  use("kelsund, heart rate and skin contact", kFerrane, 1, 4 * soc::kSecond, 6 * soc::kSecond);
  set(kOptical, kFrames, {0, 0, 0, 0});
  set_crown_mode();
  use_touch();
  rest("rest at last");
  return std::exchange(observations_, {});
}

inline ObservedWatch::Observations ObservedWatch::observe_modes() {
  constexpr u8 kArbiter = 0x25, kStatus = 0xA0;
  run_for(3 * soc::kSecond);
  observe("modes", 5 * soc::kSecond);
  // The status ends with the combined requests of all algorithms (eight bytes) and the front end's state (one byte).
  const Bytes status = host_.get(kOptical, kStatus).data;
  observations_["arbiter: pattern"] = host_.get(kOptical, kArbiter).data.at(0);
  observations_["arbiter: low requests"] = host::value_at<u32>(status, status.size() - 9);
  observations_["arbiter: high requests"] = host::value_at<u32>(status, status.size() - 5);
  return std::exchange(observations_, {});
}

inline ObservedWatch::Observations ObservedWatch::observe_rest() {
  choose({});
  run_for(3 * soc::kSecond);
  observe("rest", 2 * soc::kSecond);
  return std::exchange(observations_, {});
}
