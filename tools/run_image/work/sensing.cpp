/*
 * Prints one table per sensing image, with the costs of idle seconds, touch frames and optical
 * frames. The touch and the heart rate measurements each boot a machine of their own, so the modes
 * and switches set in one don't affect the other. Each measurement first lets simulated time pass
 * and then takes the difference of the global counters.
 */
#include "host/sense/machine.h"
#include "host/sense/touches.h"
#include "sense/heart_rate/protocol.h"
#include "tools/run_image/work/work.h"

namespace {
using soc::kMillisecond, soc::kSecond;

// Measures the detection of single heart beats, the most expensive optical mode.
void measure_heart_rate(const char* image, InstructionCostTable& costs) {
  host::SensingMachine machine(image);
  machine.session.boot();
  machine.session.run_for(kSecond);
  ignore(machine.host.set(kComm, kSetWakeMode, {kWakeByNotification}).status);
  ignore(machine.host.trigger(kOptical));
  machine.session.run_for(50 * kMillisecond);
  ignore(machine.host.set(kTelurix, kDeviceModeReportId, {kBeatMode}).status);
  // Keeps the cost of the change of mode out of the figures.
  machine.session.run_for(5 * kSecond);
  u32 frames = 0;
  // The copy is needed because the next statement replaces the handler, which must still receive
  // each level.
  const std::function<void(bool)> call = machine.optical_front_end->frame_is_ready;
  machine.optical_front_end->frame_is_ready = [&](bool level) {
    // Adds 1 when the signal rises and 0 when it falls, so a pulse counts as one frame.
    frames += level;
    call(level);
  };
  const soc::SimulationCounters before = soc::simulation_counters();
  machine.session.run_for(10 * kSecond);
  costs.add("an optical frame with beats", soc::simulation_counters() - before, frames);
}

// The controller scans the glass and sends frames even if no client has requested touches, unless the host switches
// this off.
void set_touch_enabled(host::SensingMachine& machine, u8 on) {
  constexpr u8 kDeviceValue = 0xB0, kLinkSwitch = 0xF8;
  ignore(machine.host.set(kComm, kDeviceValue, {kTouch, kLinkSwitch, 0, on, 0, 0, 0}).status);
}

void touch(const char* image, InstructionCostTable& costs) {
  host::SensingMachine machine(image);
  machine.session.boot();
  machine.session.run_for(kSecond);
  costs.measure_idle("a second without anything to sense", machine);
  set_touch_enabled(machine, 0);
  costs.measure_idle("the same, with touch switched off", machine);
  set_touch_enabled(machine, 1);
  if (machine.host.devices[kTouch].properties.contains("cal-MtCl"))
    ignore(host::calibrate_touch(machine.host));
  ignore(machine.host.trigger(kTouch));
  const std::pair<const char*, std::vector<soc::Finger>> scenes[] = {
      {"a touch frame of an empty glass", {}}, {"a touch frame with one finger", {{11, 15}}}};
  for (const auto& [name, fingers] : scenes) {
    // The scene ignores the time, so the finger stays in place. The lambda refers to the element
    // of `scenes`, which outlives the loop.
    machine.touch->scan([&](double) { return fingers; });
    machine.session.run_for(1200 * kMillisecond);
    const soc::SimulationCounters before = soc::simulation_counters();
    machine.session.run_for(kSecond);
    // Frames aren't counted here as they are for the optical sensor: their number follows from the
    // scan period.
    costs.add(name, soc::simulation_counters() - before, kSecond / soc::TouchController::kScanPeriod);
  }
}
}  // namespace

void measure_sensing_instruction_costs() {
  for (const char* const image : {"sensefw_wx72", "sensefw_wx74"}) {
    InstructionCostTable costs(image);
    touch(image, costs);
    measure_heart_rate(image, costs);
  }
}
