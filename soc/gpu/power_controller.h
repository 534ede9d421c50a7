// Switches the GPU on and off and changes its performance state, which takes a while.
#pragma once
#include "soc/gpu/gpu.h"

namespace soc {

class GpuPowerController : public Storage {
 public:
  static constexpr u32 kMegahertz = 200;  // in the first state, as much more in each after it

  explicit GpuPowerController(Gpu& gpu) : gpu_(gpu) {}

  struct Change {
    Time at;
    u32 state;
  };
  std::vector<Change> changes;
  Time latency = 20 * kMicrosecond;

  u32 state() const { return changes.empty() ? 0 : changes.back().state; }
  void write(u64 offset, int width, u64 value) override;

 private:
  Gpu& gpu_;
  u64 requests_ = 0;  // the last one counts
};

}  // namespace soc
