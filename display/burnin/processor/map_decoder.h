// Reads compensation maps, run by run. They come from the host, too, so whatever they say is checked.
#pragma once
#include <array>
#include <span>

#include "display/burnin/processor/map_format.h"

using BicRun = std::array<u16, BicMapFormat::kRun>;

// False: its data are damaged.
bool bic_map_decode_run(const BicMapFormat& format, u32 entry, std::span<const u8> data, BicRun& values);
