// Reads compensation maps, one run at a time. Maps may come from the host, so all data are checked.
#pragma once
#include <array>
#include <span>

#include "display/burnin/processor/map_format.h"

using BicSampleRun = std::array<u16, BicMapFormat::kRunLength>;

// Returns false if the data are damaged.
bool decode_bic_map_run(const BicMapFormat& format, u32 entry, std::span<const u8> data,
                        BicSampleRun& values);
