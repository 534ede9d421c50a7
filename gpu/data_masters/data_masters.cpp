#include "gpu/data_masters/compute/compute.h"
#include "gpu/data_masters/pixel/pixel.h"
#include "gpu/data_masters/vertex/vertex.h"
#include "gpu/threads/recovery_state.h"

constinit Vertex kpqVertex;
constinit Pixel kpqPixel;
constinit Compute kpqCompute;
DataMaster* const kpqDataMasters[kDataMasters] = {&kpqVertex, &kpqPixel, &kpqCompute};

bool is_anything_active() { return kpqVertex.active | kpqPixel.active | kpqCompute.active; }

void kpqSchedulerReset() {
  for (DataMaster* const master : kpqDataMasters) master->reset();
  kpqRecoveryFlag = 0;
  kpqHoldFlag = 0;
}

void kpqSchedulerStart() {
  kpqSchedulerReset();
  for (DataMaster* const master : kpqDataMasters) master->is_ready = true;
}
