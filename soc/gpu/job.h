// The timing of the work on one instance of a data master.
#pragma once
#include "soc/alarm.h"

namespace soc {

class Gpu;

class GpuJob {
 public:
  GpuJob(Gpu& gpu, u32 data_master, u32 instance, std::function<void()> on_end);

  void run(u64 identifier, Time duration);
  Time halt();  // stops the work and returns its remaining time
  Time remaining() const;
  bool is_running() const { return end_.is_set() || hangs_; }
  bool hangs() const { return hangs_; }
  // Value of a counter that increases while the work makes progress, and begins at 0 when the GPU is switched on.
  u64 progress() const;

  static constexpr u64 kCyclesPerBusyTimeUnit = 4032;  // unit of the busy time, in clock cycles
  u64 consume_busy_time();                             // returns the busy time since the last call, in units
  u64 identifier() const { return identifier_; }

 private:
  void end(const std::function<void()>& on_end);
  void record_finished_run(bool was_stopped);
  void count_busy_time();

  Gpu& gpu_;
  const u32 data_master_, instance_;
  Alarm end_;
  u64 identifier_ = 0;
  Time begun_ = 0, ends_ = 0;
  Time last_progress_ = 0;
  Time busy_since_ = 0;
  u64 busy_cycles_ = 0;
  bool hangs_ = false, faults_ = false;
};

}  // namespace soc
