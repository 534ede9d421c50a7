/*
 * Counts what one submission to the GPU costs, up to the start of the work and up to its end. Both
 * figures count from the same moment, so the second includes the first.
 */
#include "host/gpu/machine.h"
#include "tools/run_image/work/work.h"

void measure_gpu_instruction_costs() {
  using soc::kMicrosecond;
  host::GpuMachine machine;
  machine.session.boot();
  host::GpuQueue& queue = machine.driver.add_queue(kCompute);
  soc::SimulationCounters begin, started;
  machine.gpu.on_start = [&](const soc::Gpu::Work&) { started = soc::simulation_counters(); };
  const auto run = [&] {
    begin = soc::simulation_counters();
    if (!machine.wait_for(queue.submit({.duration = 50 * kMicrosecond})))
      throw std::runtime_error("the GPU does not complete its work within a second");
    machine.session.run_for(50 * kMicrosecond);
  };
  // The second run overwrites the counters of the first, so only a repeated submission reaches the
  // table.
  run();
  run();
  InstructionCostTable costs("gpufw");
  costs.add("from a doorbell to the start of the work", started - begin);
  costs.add("until it is done and told", soc::simulation_counters() - begin);
}
