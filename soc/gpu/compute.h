// The compute data master: runs one work item at a time, which can be stopped and resumed.
#pragma once
#include <map>

#include "soc/gpu/job.h"

namespace soc {

class GpuComputeMaster {
 public:
  explicit GpuComputeMaster(Gpu& gpu);

  bool can_be_ended = false;  // whether hanging work can be ended without restarting the GPU
  Time stopping_time = 0;     // how long running work continues after a request to stop

  void on_register_written(u64 offset, u64 value);
  void reset();  // discards the running work

 private:
  void start(bool is_resumed);
  void end(bool is_stopped);

  Gpu& gpu_;
  GpuJob job_;
  Alarm stop_;
  std::map<u64, Time> remaining_times_;  // remaining times of stopped work, by identifier
};

}  // namespace soc
