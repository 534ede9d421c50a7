#include "gpu/data_masters/data_master.h"

namespace {
bool refuse(GpuChannelContext&, GpuEntry&) { return false; }
}  // namespace

DataMaster kpqDataMasters[kDataMasters] = {{kVertex, refuse}, {kPixel, refuse}, {kCompute, kpqComputeAccept}};
