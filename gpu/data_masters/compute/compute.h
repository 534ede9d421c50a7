// The compute data master. It has one instance, and its work does not depend on the other data masters.
#pragma once
#include "gpu/work/data_master.h"

class ComputeMaster : public DataMaster {
 public:
  constexpr ComputeMaster() : DataMaster(kCompute) {}

  bool accept(Channel& channel, Entry& entry) override;
  bool complete(Channel& channel, Entry& entry) override;
  bool is_running(u32 instance) const override;
  bool stop(u32 instance, u32 reason) override;
  void mark_work_lost(u32 instance) override;
  std::span<GpuQueueProgress> progress() const override;
};
extern ComputeMaster kpqCompute;

bool kpqComputeSliceStop();  // permanently stops the running work; returns false if there is none
