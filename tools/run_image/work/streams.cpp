/*
 * Plays the same 4 KB buffer repeatedly through an audio endpoint and prints the average cost per
 * buffer. Each buffer is awaited before the next one is queued, so they never overlap.
 */
#include "host/dmashim/machine.h"
#include "tools/run_image/work/work.h"

void measure_stream_instruction_costs() {
  constexpr u32 kAudioShim = 2, kOut = 42, kBuffers = 20;
  host::ShimMachine machine;
  machine.session.boot();
  machine.driver.set_up(host::ShimDriver::create_configuration({{kUart, 1}, {kMca, 2}}));
  soc::Peripheral speaker{.unit = 4, .rate = 48'000};
  machine.board.shims[kAudioShim].connect(soc::Shim::transmit, 1, speaker);
  auto& sound = machine.driver.endpoint(kOut);
  sound.configure({.address = 0, .size = 8192, .trigger = 2048, .limit = 8192, .reserved = 0});
  const host::Buffer memory = machine.session.memory.allocate(4096);
  const auto play = [&] { sound.wait(sound.enqueue({{{memory.address, 4096}}})); };
  // The first buffer runs before the counters are read, so the average leaves it out.
  play();
  InstructionCostTable costs("dmashimfw");
  const soc::SimulationCounters before = soc::simulation_counters();
  for (u32 i = 0; i < kBuffers; ++i) play();
  costs.add("a buffer of 4 KB", soc::simulation_counters() - before, kBuffers);
  // The speaker is declared after the machine and is therefore destroyed before it, so it is
  // detached first.
  machine.board.shims[kAudioShim].disconnect(soc::Shim::transmit, 1);
}
