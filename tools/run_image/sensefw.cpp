// The devices that the image has, a finger on the glass, and the heart of its wearer: at rest, on a run, and with
// daylight shining past a loose band.
#include <iostream>

#include "host/sense/heart_rate.h"
#include "host/sense/machine.h"
#include "host/text.h"
#include "tools/run_image/crown.h"
#include "tools/run_image/demonstration.h"
#include "tools/run_image/touches.h"

namespace {
using host::print;

void show_devices(const host::SensingHost& driver) {
  std::cout << "These devices have announced themselves:\n";
  host::Rows rows;
  for (const auto& [interface, device] : driver.devices)
    rows.push_back(
        {print("interface %u", interface), device.name, print("%zu properties", device.properties.size())});
  std::cout << host::table(rows);
}

struct Scene {
  const char* name;
  double pulse;     // beats a minute
  double daylight;  // as a share of our own
};
constexpr soc::Time kSettling = 5 * soc::kSecond, kSceneLength = 7 * soc::kSecond;
constexpr Scene kScenes[] = {
    {"at rest", 62, 0.02},
    {"running", 140, 0.02},
    {"running with a loose band", 140, 0.6},
    {"at rest again", 75, 0.02},
};

void follow_heart(host::SensingMachine& machine) {
  constexpr u8 kWakeMode = 0xC1, kByNotice = 2, kMode = 0x00, kBeats = 6;
  host::SensingHost& driver = machine.host;
  ignore(driver.set(kComm, kWakeMode, {kByNotice}).status);
  ignore(driver.trigger(kOptical));
  machine.session.run_for(50 * soc::kMillisecond);

  host::HeartRateMeter meter;
  u32 confirmed = 0, beats = 0;
  double amplitude = 0;
  driver.on_report = [&](const host::SensingReport& report) {
    const auto beat = host::heart_beat(report);
    if (!beat) return;
    meter.add(*beat);
    amplitude = beat->amplitude;
    confirmed += beat->is_confirmed;
    ++beats;
  };
  const soc::Core& core = machine.chip.core;
  const soc::Time start = core.now(), busy = core.busy();
  ignore(driver.set(kTelurix, kMode, {kBeats}).status);

  std::cout << "The Tachogram follows the heart:\n";
  machine.skin.pulse = [](double) { return kScenes[0].pulse; };
  machine.session.run_for(kSettling);
  host::Rows rows{{"", "the heart", "measured", "of the light", "confirmed beats"}};
  for (const Scene& scene : kScenes) {
    machine.skin.pulse = [&](double) { return scene.pulse; };
    machine.skin.daylight = scene.daylight;
    confirmed = beats = 0;
    machine.session.run_for(kSceneLength);
    rows.push_back({scene.name, print("%.0f/min", scene.pulse), print("%.1f/min", meter.beats_per_minute()),
                    print("%.2f %%", amplitude), print("%u of %u", confirmed, beats)});
  }
  std::cout << host::table(rows);
  std::cout << print("The core was busy for %.2f %% of the time.\n",
                     100 * static_cast<double>(core.busy() - busy) / static_cast<double>(core.now() - start));
}

void show(host::Machine& machine) {
  auto& sensing = dynamic_cast<host::SensingMachine&>(machine);
  show_devices(sensing.host);
  show_touches(sensing);
  follow_heart(sensing);
}
const Demonstration kRawTouch("sensefw_wx72", show), kCleanTouch("sensefw_wx73", show);

void show_second_generation(host::Machine& machine) {
  auto& sensing = dynamic_cast<host::SensingMachine&>(machine);
  show_devices(sensing.host);
  show_crown(sensing);
}
const Demonstration kWithCoprocessor("sensefw_wx74", show_second_generation),
    kWithoutCoprocessor("sensefw_wx75", show_second_generation),
    kForwardedTouch("sensefw_wx76", show_second_generation);
}  // namespace
