// The compute data master: one piece of work at a time, which can be stopped and goes on later.
#pragma once
#include <map>

#include "soc/gpu/job.h"

namespace soc {

class GpuCompute {
 public:
  explicit GpuCompute(Gpu& gpu);

  bool can_be_ended = false;  // work that hangs, without a restart of the GPU

  void written(u64 offset, u64 value);
  void reset();  // what runs is lost

 private:
  void start(bool goes_on);
  void end(bool is_stopped);

  Gpu& gpu_;
  GpuJob job_;
  std::map<u64, Time> rests_;  // of stopped work, by its identifier
};

}  // namespace soc
