// Two queues of different priority share the compute data master, and a third one waits for both; then the firmware's
// own work is counted.
#include <iostream>

#include "host/gpu/machine.h"
#include "host/text.h"
#include "tools/run_image/demonstration.h"

namespace {
using host::print;

constexpr soc::Time kColumn = 25 * soc::kMicrosecond;

// What ran when, a row for each queue.
void draw(const host::GpuMachine& machine, soc::Time start, std::initializer_list<const char*> names) {
  u64 row = 0;
  for (const char* const name : names) {
    std::string line;
    for (const auto& [data_master, instance, identifier, begin, end, was_stopped] : machine.gpu.runs) {
      if (identifier != row) continue;
      line.resize((begin - start) / kColumn, ' ');
      line.append("[").resize((end - start) / kColumn - 1, '=');
      line += was_stopped ? '/' : ']';
    }
    std::cout << print("  %-16s%s\n", name, line.c_str());
    ++row;
  }
}

void share_the_gpu(host::GpuMachine& machine, host::GpuQueue& urgent, host::GpuQueue& patient,
                   host::GpuQueue& waiting) {
  host::Session& session = machine.session;
  const soc::Time start = machine.chip.core.now();
  std::vector<host::GpuStamp> last;
  for (u32 i = 0; i < 5; ++i) last = {patient.submit({.duration = 300 * soc::kMicrosecond, .identifier = 1})};
  session.run_for(400 * soc::kMicrosecond);
  for (u32 i = 0; i < 2; ++i)
    last.push_back(urgent.submit({.duration = 200 * soc::kMicrosecond, .identifier = 0}));
  const host::GpuStamp end = waiting.submit({.after = last});
  if (!session.run_until([&] { return end.is_reached(); })) throw std::runtime_error("work does not end");
  std::cout << "work for the compute data master, a column for 25 microseconds:\n";
  draw(machine, start, {"urgent queue", "patient queue"});
  std::cout << print("  a stamp that waited for both came %.1f microseconds after the last\n",
                     static_cast<double>(machine.chip.core.now() - machine.gpu.runs.back().end) / 1e3);
}

void count_instructions(host::GpuMachine& machine, host::GpuQueue& queue) {
  const soc::Core& core = machine.chip.core;
  soc::Time rung = 0, started = 0;
  machine.gpu.on_start = [&](const soc::Gpu::Work&) { started = core.busy(); };
  const auto run = [&] {
    rung = core.busy();
    const host::GpuStamp stamp = queue.submit({.duration = 100 * soc::kMicrosecond});
    machine.session.run_until([&] { return stamp.is_reached(); });
    return core.busy();
  };
  run();
  const soc::Time ended = run();
  std::cout << print(
      "instructions, where an access to a device counts as one:\n"
      "  %lu from the doorbell to the start of the work\n"
      "  %lu from there until it is done, told to the host, and all is quiet again\n",
      started - rung, ended - started);
  machine.gpu.on_start = {};
}

const Demonstration demonstration("gpufw", [](host::Machine& any) {
  auto& machine = dynamic_cast<host::GpuMachine&>(any);
  for (const std::string& line : machine.driver.log) std::cout << "log: " << line << '\n';
  auto& urgent = machine.driver.add_queue(kCompute, 0);
  auto& patient = machine.driver.add_queue(kCompute, 2);
  auto& waiting = machine.driver.add_queue(kPixel);
  share_the_gpu(machine, urgent, patient, waiting);
  count_instructions(machine, urgent);
});
}  // namespace
