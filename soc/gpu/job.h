// What an instance of a data master works on, as far as it takes time.
#pragma once
#include "soc/alarm.h"

namespace soc {

class Gpu;

class GpuJob {
 public:
  GpuJob(Gpu& gpu, u32 data_master, u32 instance, std::function<void()> on_end);

  void run(u64 identifier, Time duration);
  Time halt();  // on its way: what is left of it
  Time left() const;
  bool is_running() const { return end_.is_set() || hangs_; }
  bool hangs() const { return hangs_; }
  Time progress() const;  // changes while it comes forward

  static constexpr u64 kBusyUnit = 4032;  // cycles
  u64 take_busy();                        // units since it was last asked
  u64 identifier() const { return identifier_; }

 private:
  void end(const std::function<void()>& on_end);
  void note(bool was_stopped);
  void count_busy();

  Gpu& gpu_;
  const u32 data_master_, instance_;
  Alarm end_;
  u64 identifier_ = 0;
  Time begun_ = 0, ends_ = 0;
  Time busy_since_ = 0;
  u64 busy_cycles_ = 0;
  bool hangs_ = false, faults_ = false;
};

}  // namespace soc
