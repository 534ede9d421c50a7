// The GPU as its coprocessor sees it. It does not calculate anything: a data master is busy for as long as its work
// says, then interrupts. Each data master has its own class.
#pragma once
#include <functional>
#include <vector>

#include "soc/gpu/buffer_manager.h"
#include "soc/gpu/compute.h"
#include "soc/gpu/pixel.h"
#include "soc/gpu/request_registers.h"
#include "soc/gpu/vertex.h"

namespace soc {

class Gpu : public GpuRequestRegisters {
 public:
  explicit Gpu(ChipInterface& chip);

  // A work item, as described by the registers of a data master.
  struct Work {
    u32 data_master;
    Time duration;
    u64 identifier;
  };
  // A period in which an instance of a data master was working. Work that was stopped and resumed has several of them.
  struct WorkPeriod {
    u32 data_master, instance;
    u64 identifier;
    Time begin, end;
    bool was_stopped;
  };
  // Decides how work ends. By default, it completes normally.
  enum class Outcome { kCompleted, kHung, kFaulted };
  std::function<Outcome(u64 identifier)> outcome = [](u64) { return Outcome::kCompleted; };

  std::vector<WorkPeriod> runs;                    // in the order of their ends
  std::function<void(const Work& work)> on_start;  // not called when stopped work is resumed

  Time start_up = 300;  // delay of vertex and pixel work, during which the firmware can cancel the work

  u64 read(u64 offset, int width) override;
  void write(u64 offset, int width, u64 value) override;

  void raise(u32 interrupts);
  void store_work_times(u32 data_master, Time begin, Time end);
  // Simulates that the work of this instance accesses unmapped memory.
  void fault(u32 data_master, u32 instance);

  // The GPU is on by default. Switching it off clears all registers; accesses to them are errors until it is on again.
  // They are already errors while the GPU is being switched off, since it can lose its power at any moment.
  void set_power(bool on);
  void begin_power_off() { is_turning_off_ = true; }
  u64 megahertz = 800;  // clock frequency; only affects cycle counters, not the duration of work

  Time on_since = 0;  // time of the last power-up

  ChipInterface& chip;
  GpuBufferManager buffers;                     // has a register window of its own
  std::map<std::pair<u32, u64>, GpuJob*> jobs;  // by data master and instance
  GpuVertexMaster vertex;
  GpuPixelMaster pixel;
  GpuComputeMaster compute;

 private:
  void check_power(u64 offset) const;
  u64 read_selected_register();

  u32 status_ = 0;
  bool is_on_ = true, is_turning_off_ = false;
};

}  // namespace soc
