#include "gpu/data_masters/pixel/pixel.h"

#include "gpu/startup/init_data.h"

bool Pixel::accept(Channel&, Entry&) { return false; }

bool Pixel::complete(Completion&, Channel&, Entry&) {
  ++kpqShared.pixel->completed;
  return true;
}

bool Pixel::is_running(u32 instance) const { return kpqShared.pixel->instances[instance].kind != 0; }

bool Pixel::stop(u32, u32) { return false; }

std::span<GpuProgress> Pixel::progress() const { return {kpqShared.pixel->progress, 2}; }
