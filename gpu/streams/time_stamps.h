// Reports when a data master began and ended its work, as recorded by the GPU.
#pragma once
#include "gpu/protocol/streams.h"

void KPQHALCommandBufferTimestampEnd(u32 identifier, u32 data_master, u32 argument,
                                     GpuPointer<GpuTimeRange> range, GpuPointer<GpuStampAddresses> stamps);
