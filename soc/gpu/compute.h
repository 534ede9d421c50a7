// The compute data master: one piece of work at a time, which can be stopped and goes on later.
#pragma once
#include <map>

#include "soc/core/time.h"

namespace soc {

class Gpu;

class GpuCompute {
 public:
  explicit GpuCompute(Gpu& gpu) : gpu_(gpu) {}

  void written(u64 offset, u64 value);
  void reset();  // what runs is lost

 private:
  void start(bool goes_on);
  void end(bool is_stopped);

  Gpu& gpu_;
  bool is_busy_ = false;
  u64 starts_ = 0;  // so that the end of stopped work is not taken for that of the next
  u64 identifier_ = 0;
  Time begin_ = 0, end_ = 0;
  std::map<u64, Time> rests_;  // of stopped work, by its identifier
};

}  // namespace soc
