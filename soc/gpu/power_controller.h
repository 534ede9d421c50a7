// Switches the GPU on and off and changes its performance state, each after a delay.
#pragma once
#include "soc/gpu/gpu.h"

namespace soc {

class GpuPowerController : public RegisterStorage {
 public:
  static constexpr u32 kFrequencyStepMegahertz =
      200;  // frequency of the first state, and step to each further state

  explicit GpuPowerController(Gpu& gpu) : gpu_(gpu), change_(gpu.chip, [this] { apply_requested_state(); }) {}

  struct StateChange {
    Time at;
    u32 state;
  };
  std::vector<StateChange> changes;
  Time latency = 20 * kMicrosecond;

  u32 state() const { return changes.empty() ? 0 : changes.back().state; }
  void write(u64 offset, int width, u64 value) override;

 private:
  void apply_requested_state();

  Gpu& gpu_;
  Alarm change_;
  u32 next_ = 0;  // the state requested last
};

}  // namespace soc
