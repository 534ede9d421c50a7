// What the data masters have in common: who runs on their instances. Each has a file of its own for what only it does.
#pragma once
#include "gpu/work/channel.h"

struct DataMaster {
  u32 number;  // GpuDataMaster
  // Whether work can begin now. If so, the entry gets its stream.
  bool (*accept)(GpuChannelContext& context, GpuEntry& entry);

  u32 active = 0, waiting = 0;  // instances, a bit each
  GpuEntry* bound[3]{};
  u32 awaited[3]{};  // the GPU's interrupts that a waiting one goes on with

  // Prepared by the command that ends work, written by the one that retires it.
  GpuPointer<u32> stamp_word{};
  u32 stamp = 0;

  u32 free_instances() const { return ~active & ((1u << kGpuInstances[number]) - 1); }
};
extern DataMaster kpqDataMasters[kDataMasters];

bool kpqComputeAccept(GpuChannelContext& context, GpuEntry& entry);
