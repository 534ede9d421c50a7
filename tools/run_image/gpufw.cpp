// Runs some frames of vertex, pixel and compute work with dependencies, and shows a time line of the GPU. Then shows
// work that hangs, and counts the firmware's instructions.
#include <algorithm>
#include <bit>
#include <iostream>

#include "host/gpu/machine.h"
#include "host/text.h"
#include "tools/run_image/demonstration.h"

namespace {
using host::print;
using soc::kMicrosecond;

constexpr u64 kUrgentWorkId = 0;  // identifier of the urgent work; frames have the identifiers from 1 on

// Draws a row for each instance of a data master, with the work that it ran.
void draw_time_line(const host::GpuMachine& machine, soc::Time start, soc::Time width) {
  const auto column = [=](soc::Time time) { return (time - start) / width; };
  const std::pair<const char*, u32> rows[] = {{"vertex", kVertex}, {"pixel", kPixel}, {"compute", kCompute}};
  for (const auto& [name, data_master] : rows)
    for (u32 instance = 0; instance < kGpuInstanceCounts[data_master]; ++instance) {
      std::string line;
      for (const soc::Gpu::WorkPeriod& run : machine.gpu.runs) {
        if (run.data_master != data_master || run.instance != instance) continue;
        line.resize(std::max(line.size(), column(run.end) + 1), ' ');
        const char mark = run.identifier == kUrgentWorkId ? 'u' : static_cast<char>('0' + run.identifier);
        std::fill(line.begin() + static_cast<s64>(column(run.begin)), line.end(), mark);
        if (run.was_stopped) line.back() = '/';
      }
      if (!line.empty()) std::cout << print("  %-8s %u |%s\n", name, instance, line.c_str());
    }

  std::string states(column(machine.chip.now()) + 1, '-');
  for (const auto& [at, state] : machine.power_controller.changes)
    if (at >= start)
      std::fill(states.begin() + static_cast<s64>(column(at)), states.end(), state ? '0' + state : '-');
  std::cout << print("  state      |%s\n", states.c_str());
}

void wait_for_all(host::GpuMachine& machine, const std::vector<host::GpuStamp>& stamps) {
  for (const host::GpuStamp& stamp : stamps) {
    if (machine.wait_for(stamp)) continue;
    machine.driver.read_new_reports();  // adds the last events to the transcript
    throw std::runtime_error("the GPU does not complete its work within a second");
  }
}

// In each frame, compute work prepares the vertices, and more compute work follows after the picture.
void draw_frames(host::GpuMachine& machine) {
  host::Session& session = machine.session;
  host::GpuDriver& driver = machine.driver;
  auto &vertices = driver.add_queue(kVertex, 1), &pixels = driver.add_queue(kPixel, 1);
  auto &before = driver.add_queue(kCompute, 1), &after = driver.add_queue(kCompute, 2),
       &urgent = driver.add_queue(kCompute);
  host::GpuBuffer& buffer = driver.add_buffer(2);
  const soc::Time start = machine.chip.now();
  std::vector<host::GpuStamp> ends;
  for (u64 frame = 1; frame <= 4; ++frame) {
    const host::GpuVertexResults geometry = driver.add_geometry(buffer);
    const host::GpuStamp prepared = before.submit({.duration = 80 * kMicrosecond, .identifier = frame});
    const host::GpuStamp vertex = vertices.submit({.duration = 200 * kMicrosecond,
                                                   .identifier = frame,
                                                   .after = {prepared},
                                                   .geometry = &geometry,
                                                   .pages = frame == 3 ? 90u : 30u,
                                                   .rendered_by = &pixels});
    const host::GpuStamp picture = pixels.submit(
        {.duration = 260 * kMicrosecond, .identifier = frame, .after = {vertex}, .geometry = &geometry});
    ends.push_back(after.submit({.duration = 150 * kMicrosecond, .identifier = frame, .after = {picture}}));
  }
  session.run_for(700 * kMicrosecond);
  ends.push_back(urgent.submit({.duration = 100 * kMicrosecond, .identifier = kUrgentWorkId}));
  wait_for_all(machine, ends);
  std::cout
      << "four frames and urgent work (u), a column for 20 microseconds; / makes way, or waits for memory:\n";
  draw_time_line(machine, start, 20 * kMicrosecond);
}

// Some work never ends. The firmware restarts the GPU and reports the responsible client.
void show_hang_recovery(host::GpuMachine& machine) {
  machine.session.run_until([&] { return !machine.power_controller.state(); });
  machine.gpu.runs.clear();
  machine.gpu.outcome = [](u64 identifier) {
    return identifier == 2 ? soc::Gpu::Outcome::kHung : soc::Gpu::Outcome::kCompleted;
  };
  const soc::Time start = machine.chip.now();
  std::vector<host::GpuStamp> ends;
  for (u64 identifier = 1; identifier <= 3; ++identifier)
    ends.push_back(
        machine.driver.add_queue(kCompute).submit({.duration = soc::kMillisecond, .identifier = identifier}));
  wait_for_all(machine, ends);
  machine.session.run_until([&] { return !machine.power_controller.state(); });
  std::cout << "three queues, of which the second hangs the GPU, a column for 100 microseconds:\n";
  draw_time_line(machine, start, 100 * kMicrosecond);
  for (const GpuMessage& message : machine.driver.messages)
    if (message.words[0] == GpuRecoveryReport::kKind)
      std::cout << print("  the host is told that it was channel %u\n",
                         std::bit_cast<GpuRecoveryReport>(message).channel);
  machine.gpu.outcome = [](u64) { return soc::Gpu::Outcome::kCompleted; };
}

void count_instructions(host::GpuMachine& machine) {
  host::GpuQueue& queue = machine.driver.add_queue(kCompute);
  const soc::Core& core = machine.chip.core;
  soc::Time rung = 0, started = 0;
  machine.gpu.on_start = [&](const soc::Gpu::Work&) { started = core.busy(); };
  const auto run = [&] {
    rung = core.busy();
    const host::GpuStamp stamp = queue.submit({.duration = 100 * kMicrosecond});
    machine.wait_for(stamp);
    // Waits until the firmware is idle, so that its work after the end of the GPU's work is counted too.
    machine.session.run_for(50 * kMicrosecond);
    return core.busy();
  };
  run();
  const soc::Time from_off = started - rung;
  const soc::Time ended = run();
  std::cout << print(
      "instructions, where an access to a device counts as one:\n"
      "  %lu from the doorbell to the start of the work, %lu if the GPU is off\n"
      "  %lu from there until it is done, told to the host, and all is quiet again\n",
      started - rung, from_off, ended - started);
  machine.gpu.on_start = {};
}

void show_log(host::GpuMachine& machine) {
  for (const std::string& line : machine.driver.log) std::cout << "log: " << line << '\n';
}

const Demonstration demonstration({"gpufw"}, {scene<show_log>("log"), scene<draw_frames>("frames"),
                                              scene<show_hang_recovery>("hang"),
                                              scene<count_instructions>("instructions")});
}  // namespace
