// The display controls its brightness itself, with the ambient light that the always-on processor reports.
#include "tools/run_image/automatic_brightness.h"

#include <iostream>

#include "display/ambient_light/commands.h"
#include "display/registry/runtime_properties.h"
#include "host/display/always_on_processor.h"
#include "host/text.h"

namespace {
using host::print;

struct DisplayWithLightSensor {
  DisplayWithLightSensor() {
    machine.boot();
    processor.begin();
    machine.session.run_until([this] { return machine.panel.is_on(); });
    machine.driver.registry.set_frame_timing();
    machine.driver.connect();
    machine.sessions(42).connect();
    constexpr u32 kLooksAfterItself = 1;
    ignore(brightness().command(LTQ::kLTQCommandAOTState, bytes_of(kLooksAfterItself)).status);
    machine.driver.wait(machine.driver.show({}, 0xFFFFFF));
  }

  const host::DisplaySession& brightness() { return machine.sessions(42)["ltqroot-service"]; }

  // Suspends the host; the panel continues to show the queued pictures by itself.
  void suspend_host() {
    constexpr u32 kAlwaysOn = static_cast<u32>(GXV::RuntimeProperty::enableAOT);
    machine.driver.link.call(host_calls::set_boolean, kAlwaysOn, true);
    constexpr u64 kSecond = 24'000'000;  // in ticks
    const u64 now = machine.chip.ticks();
    for (const u64 minute : {now + kSecond, now + 60 * kSecond}) {
      machine.driver.due = minute;
      machine.driver.show({}, static_cast<u32>(minute) | 0xFF0000);
    }
    machine.driver.link.call(host_calls::quiesce, false);
    machine.session.management.set_host_power_state(KSQ_POWER_SLEEP);
    machine.session.run_for(3 * soc::kSecond);
  }

  host::DisplayMachine machine;
  host::AlwaysOnPeer processor{machine};
};
}  // namespace

void show_automatic_brightness() {
  DisplayWithLightSensor watch;
  host::TableRows rows{{"the light around the watch", "lux", "the panel's brightness", "its link", "awake"}};
  const auto set_light = [&](const char* where, u16 lux) {
    constexpr soc::Time kStay = 10 * soc::kSecond;
    const soc::Time busy = watch.machine.chip.core.busy();
    watch.processor.send_ambient_light(lux);
    watch.machine.session.run_for(kStay);
    const double awake = static_cast<double>(watch.machine.chip.core.busy() - busy) / kStay;
    rows.push_back({where, std::to_string(lux), std::to_string(watch.machine.panel.brightness()),
                    watch.machine.link.is_up() ? "up" : "rests", print("%.2f%%", 100 * awake)});
  };
  set_light("outside, the wrist is up", 4290);
  set_light("at a window", 530);
  watch.suspend_host();
  set_light("the wrist goes down", 530);
  set_light("in the hall", 30);
  set_light("in bed", 1);
  set_light("the lamp goes on", 200);
  std::cout << "the display follows the light around it:\n" << host::table(rows);
  for (const auto& mistake : watch.machine.panel.protocol_errors)
    std::cout << "the panel did not like it: " << mistake << '\n';
}
