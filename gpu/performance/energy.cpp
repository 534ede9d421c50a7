// Determines the energy of a control period: from the GPU's energy counters, or from the time spent in each performance
// state.
#include <algorithm>
#include <iterator>

#include "gpu/memory/init_data.h"
#include "gpu/performance/control.h"
#include "gpu/performance/controller.h"
#include "gpu/performance/performance_state.h"
#include "gpu/reports/event_ring.h"
#include "gpu/reports/host_ring.h"
#include "gpu/reports/statistics.h"
#include "kernel/core/interrupts.h"

namespace {
// Calculates the sum in joules from the exact integer sum. Adding up floating-point numbers would soon lose the small
// energy of each period.
void add_energy(GpuPowerRecord& record, u64 energy, u32 average_power) {
  kpqStatsPost(GpuEnergyStatistic{.kind = kStatisticEnergy, .energy = energy});
  record.energy += energy;
  record.total_energy = static_cast<float>(record.energy) / 1'000'000;
  kpqStateArea->energy = record.energy;
  record.power = average_power;
}

void add_energy_from_counters(GpuPowerRecord& record) {
  u32 counted;
  u64 time;
  {
    const InterruptGuard guard;
    read_energy_counters(record);
    counted = record.energy_to_add;
    record.energy_to_add = 0;
    time = now();
  }
  const u32 passed = static_cast<u32>(time - record.energy_time);
  record.energy_time = time;
  const u32 average_power =
      passed ? truncate_to_u32(static_cast<float>(counted) * 240 / static_cast<float>(passed)) : 0;
  add_energy(record, u64{counted} * 10, average_power);
  report(GpuEvent::kEnergyMeasured, truncate_to_u32(record.total_energy), passed / 24, u64{counted} * 10);
}

void add_estimated_energy(GpuPowerRecord& record, float sum, u32 period) {
  const u64 energy = static_cast<u64>(std::max(sum / 24, 0.f));
  add_energy(record, energy, period ? truncate_to_u32(sum / static_cast<float>(period)) : 0);
  report(GpuEvent::kEnergyMeasured, truncate_to_u32(record.total_energy), period / 24, energy);
}
}  // namespace

void kpqEnergyUpdate(GpuPowerRecord& record, u32 period) {
  float sum = 0;
  const u32 accumulator = record.accumulator % std::size(record.accumulated);
  for (u32 state = 1; state <= highest_performance_state(); ++state) {
    const u32 residency = record.residency[state];
    sum += record.power_of_state[state] * static_cast<float>(residency);
    record.accumulated[accumulator] += residency;
    record.residency[state] = 0;
  }
  if (record.uses_energy_counters && has_power_control()) {
    add_energy_from_counters(record);
    return;
  }
  add_estimated_energy(record, sum, period);
}
