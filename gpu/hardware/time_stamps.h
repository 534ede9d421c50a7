// The GPU notes when a data master begins and ends.
#pragma once
#include "gpu/protocol/streams.h"

void KPQHALCommandBufferTimestampEnd(u32 identifier, u32 data_master, u32 argument,
                                     GpuPointer<GpuTimeRange> range, GpuPointer<GpuStampPlaces> stamps);
