// What vertex work has made of its geometry so far stands in a few registers of the GPU, and between pieces of work in
// the host's memory. Pixel work takes it over.
#pragma once
#include "gpu/protocol/memory.h"

constexpr u64 kAddressFlags = 0xF;  // the registers don't take them

void save_geometry(GpuGeometryState& state);  // of the selected vertex instance
void load_geometry(const GpuGeometryState& state, GpuDataMaster side);
void count_pages(GpuGeometryState& state);  // those that the saved geometry takes
