// Steps that a host and its wearer may perform on a watch at any moment. They can be chosen at random, printed and
// replayed. Each step is a line; numbers are hexadecimal, except for the pause that follows the step:
//
//   ask set telurix 00 06 pause 1500 us       waits for the answer
//   send get kelsund 20 pause 12 us           does not wait
//   event touch-restarts 5f5e100 pause 0 us
#pragma once
#include <algorithm>
#include <cmath>
#include <random>
#include <sstream>
#include <utility>

#include "host/sense/machine.h"
#include "soc/append.h"

struct WatchEvent {
  std::string_view name;
  void (*trigger)(host::SensingMachine& machine, u64 argument);
};

inline void power_cycle(soc::FrontEndChip& chip) {
  chip.set_power(false);
  chip.set_power(true);
}
inline constexpr WatchEvent kWatchEvents[] = {
    {"coprocessor-restarts",
     [](auto& machine, u64 delay) {
       machine.second_coprocessor.device_delay = delay % (40 * soc::kMillisecond);
       machine.second_coprocessor.restart();
     }},
    {"host-sleeps",
     [](auto& machine, u64 duration) {
       machine.host.sleep_for(duration % (2 * soc::kSecond));
       machine.session.run_for(duration % (2 * soc::kSecond) + soc::kMillisecond);
     }},
    {"front-end-restarts", [](auto& machine, u64) { power_cycle(*machine.optical_front_end); }},
    {"front-end-answers-wrongly", [](auto& machine, u64) { machine.optical_front_end->wrong_answers = 1; }},
    {"front-end-reports-fault",
     [](auto& machine, u64 bit) { machine.optical_front_end->faults = static_cast<u16>(1 << bit % 16); }},
    {"front-end-sends-empty-frames",
     [](auto& machine, u64 count) { machine.optical_front_end->empty_frames = count % 20; }},
    {"front-end-is-silent", [](auto& machine, u64 on) { machine.optical_front_end->is_silent = on & 1; }},
    {"kelsund-answers-wrongly",
     [](auto& machine, u64) {
       machine.kelsund.wrong_answers = machine.auxiliary_front_end.wrong_answers = 1;
     }},
    {"kelsund-reports-fault",
     [](auto& machine, u64 bit) {
       machine.kelsund.faults = machine.auxiliary_front_end.faults = static_cast<u16>(1 << bit % 16);
     }},
    {"touch-restarts",
     [](auto& machine, u64 delay) { machine.touch->reset(delay % (100 * soc::kMillisecond)); }},
    {"touch-is-silent", [](auto& machine, u64 on) { machine.touch->is_silent = on & 1; }},
    {"finger",
     [](auto& machine, u64 on) {
       machine.touch->scan([on](double) { return std::vector<soc::Finger>(on & 1, {10, 15}); });
     }},
    {"skin", [](auto& machine, u64 quarters) { machine.skin.reflectance = 0.25 * (quarters % 5); }},
    {"daylight", [](auto& machine, u64 level) { machine.skin.daylight = 0.3 * (level % 5); }},
    {"wrist-moves",
     [](auto& machine, u64 on) {
       machine.always_on.acceleration = [on](double seconds) {
         return host::AlwaysOnProcessor::Acceleration{on & 1 ? 0.5 * std::sin(10 * seconds) : 0, 0, 1};
       };
     }},
    {"motion-samples-get-lost",
     [](auto& machine, u64 count) { machine.always_on.lost_samples = count % 20; }},
    {"crown-restarts",
     [](auto& machine, u64 duration) {
       if (!machine.crown) return;
       machine.crown->set_power(false);
       machine.session.run_for(duration % (10 * soc::kMillisecond));
       machine.crown->set_power(true);
     }},
    {"crown-reports-fault",
     [](auto& machine, u64 bit) {
       if (machine.crown) machine.crown->sensor.faults = static_cast<u16>(1 << bit % 16);
     }},
    {"crown-is-held",
     [](auto& machine, u64 on) {
       if (machine.crown) machine.crown->hold(on & 1);
     }},
    {"crown-is-silent",
     [](auto& machine, u64 on) {
       if (machine.crown) machine.crown->sensor.is_silent = on & 1;
     }},
};

struct HostStep {
  enum Kind { ask, send, event } kind;
  HidMessageType type = kHidGet;
  CommInterface interface = kComm;
  host::SensingHost::Bytes report;  // the report's number and data
  const WatchEvent* what = nullptr;
  u64 argument = 0;
  soc::Time pause = 0;

  void perform(host::SensingMachine& machine) const;
};

inline void HostStep::perform(host::SensingMachine& machine) const {
  host::SensingHost& host = machine.host;
  // Absent devices do not answer.
  const bool has_device = interface == kComm || host.devices.contains(interface);
  if (kind == event) what->trigger(machine, argument);
  if (kind == ask && has_device) host.request(interface, type, report);
  if (kind == send) {
    host::SensingHost::Bytes message;
    soc::append(message, HidHeader{.type = type, .length = static_cast<u16>(report.size())});
    message.insert(message.end(), report.begin(), report.end());
    host.send_packet(0x11, interface, host::SensingHost::kIgnoredTag, message);
  }
  machine.session.run_for(pause);
}

inline constexpr std::string_view kDeviceNames[] = {"comm",    "touch",   "merva",   "ferrane",
                                                    "telurix", "kelsund", "optical", "vandrel"};

inline std::ostream& operator<<(std::ostream& out, const HostStep& step) {
  out << std::hex;
  if (step.kind == HostStep::event) {
    out << "event " << step.what->name << ' ' << step.argument;
  } else {
    out << (step.kind == HostStep::ask ? "ask " : "send ") << (step.type == kHidSet ? "set " : "get ")
        << kDeviceNames[step.interface];
    for (const u8 byte : step.report) out << ' ' << int{byte};
  }
  return out << std::dec << " pause " << step.pause / soc::kMicrosecond << " us";
}

inline HostStep read_step(const std::string& line) {
  std::istringstream words(line);
  std::string kind, type, name, word;
  HostStep step;
  words >> kind;
  step.kind = kind == "event" ? HostStep::event : kind == "ask" ? HostStep::ask : HostStep::send;
  const auto number = [&](int base) { return std::stoull(word, nullptr, base); };
  if (step.kind == HostStep::event) {
    words >> name >> word;
    step.what = std::ranges::find(kWatchEvents, name, &WatchEvent::name);
    step.argument = number(16);
    words >> word;
  } else {
    words >> type >> name;
    step.type = type == "set" ? kHidSet : kHidGet;
    step.interface = static_cast<CommInterface>(std::ranges::find(kDeviceNames, name) - kDeviceNames);
    while (words >> word && word != "pause") step.report.push_back(static_cast<u8>(number(16)));
  }
  words >> word;
  if (!words || step.what == std::end(kWatchEvents) || step.interface >= kCommInterfaceCount)
    throw std::runtime_error("no step: " + line);
  step.pause = number(10) * soc::kMicrosecond;
  return step;
}

struct HostSetting {
  CommInterface interface;
  u8 report;
  host::SensingHost::Bytes value;
};

// Generates random steps that have large effects. The pauses between the steps last from microseconds to seconds.
class StepGenerator {
 public:
  StepGenerator(u32 seed, const std::vector<HostSetting>& settings) : random_(seed), settings_(settings) {}

  // Steps of all kinds: modes of all devices, settings with some wrong bytes, tests of algorithms and of gain control,
  // direct access to the chips, and events such as restarts of chips.
  std::vector<HostStep> any(std::size_t count) {
    std::vector<HostStep> steps;
    while (steps.size() < count) {
      steps.push_back(any_step());
      steps.back().pause = random_() %
                           (one_of(4)   ? 2'000'000
                            : one_of(2) ? 50'000
                                        : 2000) *
                           soc::kMicrosecond;
    }
    return steps;
  }

  // Returns steps that change the devices' modes, begin or end episodes (short additional measurements), and sometimes
  // restart a chip. Most steps follow each other quickly.
  std::vector<HostStep> modes(std::size_t count) {
    std::vector<HostStep> steps;
    while (steps.size() < count) {
      steps.push_back(mode_step());
      const u32 longest = one_of(8) ? 8'000'000 : one_of(3) ? 2'000'000 : one_of(2) ? 150'000 : 5000;
      steps.back().pause = random_() % longest * soc::kMicrosecond;
    }
    return steps;
  }

 private:
  using Bytes = host::SensingHost::Bytes;

  HostStep event(std::string_view name) {
    return {.kind = HostStep::event,
            .report = {},
            .what = std::ranges::find(kWatchEvents, name, &WatchEvent::name),
            .argument = random_()};
  }
  HostStep mode_step() {
    constexpr struct {
      CommInterface interface;
      std::string_view modes;
    } kModes[] = {{kTelurix, {"\0\1\1\1\5\6\7\10\15", 9}},
                  {kFerrane, {"\0\1\1", 3}},
                  {kVandrel, {"\0\1\2\2", 4}},
                  {kMerva, {"\0\1\2", 3}},
                  {kKelsund, {"\0\2", 2}}};
    const u32 kind = below(24);
    if (kind > 21) return test_something(kShortTests);
    if (kind == 0) return event("front-end-restarts");
    if (kind == 1) return event("coprocessor-restarts");
    if (kind == 2) return event("skin");
    if (kind == 3) return set(kTelurix, {0x9A, below(2)});
    if (kind < 6) return set(kTelurix, {0x90, below(6), below(2)});
    if (kind == 6) return set(kOptical, {0xC0, below(6)});
    if (kind == 7) return set(kOptical, {0xC6, below(6)});
    const u32 device = below(8);
    const auto& [interface, modes] = kModes[device < 3 ? 0 : device < 5 ? 1 : device - 3];
    return set(interface, {0, static_cast<u8>(modes[below(static_cast<u32>(modes.size()))])});
  }
  u8 below(u32 limit) { return static_cast<u8>(random_() % limit); }
  bool one_of(u32 many) { return random_() % many == 0; }
  u8 byte() { return one_of(4) ? below(256) : below(4); }
  HostStep request(CommInterface interface, HidMessageType type, Bytes report) {
    return {.kind = one_of(3) ? HostStep::ask : HostStep::send,
            .type = type,
            .interface = interface,
            .report = std::move(report)};
  }
  HostStep set(CommInterface interface, Bytes report) {
    return request(interface, kHidSet, std::move(report));
  }

  HostStep any_step() {
    const u32 kind = below(20);
    if (kind < 9) return choose_mode();
    if (kind < 11) return change_setting();
    if (kind < 14) return test_something(kShortTests + 1);
    if (kind < 16) return request(CommInterface{below(kCommInterfaceCount)}, kHidGet, {below(256)});
    return {.kind = HostStep::event,
            .report = {},
            .what = &kWatchEvents[below(std::size(kWatchEvents))],
            .argument = random_()};
  }
  HostStep choose_mode() {
    constexpr struct {
      CommInterface interface;
      u8 modes;
    } kModes[] = {{kTelurix, 15}, {kTelurix, 15}, {kFerrane, 3}, {kFerrane, 3},
                  {kVandrel, 4},  {kMerva, 5},    {kKelsund, 5}};
    const auto& [interface, modes] = kModes[below(std::size(kModes))];
    return set(interface, {0, one_of(3) ? u8{0} : below(modes)});
  }
  HostStep change_setting() {
    const HostSetting& setting = settings_[random_() % settings_.size()];
    Bytes report{setting.report};
    report.insert(report.end(), setting.value.begin(), setting.value.end());
    for (u32 i = 0; i < 2; ++i) report[1 + random_() % setting.value.size()] = byte();
    if (one_of(20)) report.pop_back();
    return set(setting.interface, report);
  }
  // The last kind starts an episode of the slow measurements, which takes 25 s; the others are short.
  static constexpr u32 kShortTests = 6;
  HostStep test_something(u32 kinds) {
    switch (below(kinds)) {
      case 0: return set(kOptical, {0x30, below(2)});
      case 1: return set(kOptical, {0x32, below(2)});
      case 2: return set(kOptical, {0x22, below(2), below(12)});
      case 3: return set(kOptical, {0x28, below(2), below(28), 64, 0, 3, 6, 9, byte(), byte(), byte()});
      case 4: return set(kOptical, {0xC0, below(4)});
      case 5: return set(kKelsund, {0x30, below(2)});
      default: return set(kVandrel, {0x90, below(2), below(4)});
    }
  }

  std::mt19937 random_;
  const std::vector<HostSetting>& settings_;
};
