// The state of the geometry that vertex work has produced so far. While work runs, this state is in a few registers of
// the GPU; otherwise it is in the host's memory. Pixel work continues with this state.
#pragma once
#include "gpu/protocol/memory.h"

constexpr u64 kIgnoredAddressBits = 0xF;  // bits that the address registers ignore

void save_geometry(GpuGeometryState& state);  // saves the geometry of the selected vertex instance
void load_geometry(const GpuGeometryState& state, GpuDataMaster side);
void update_page_count(GpuGeometryState& state);  // updates the number of pages that the saved geometry uses
