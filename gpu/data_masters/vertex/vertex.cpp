#include "gpu/data_masters/vertex/vertex.h"

#include "gpu/startup/init_data.h"

bool Vertex::accept(Channel&, Entry&) { return false; }

bool Vertex::complete(Completion&, Channel&, Entry&) {
  ++kpqShared.vertex->completed;
  return true;
}

bool Vertex::is_running(u32 instance) const { return kpqShared.vertex->instances[instance].state == 1; }

bool Vertex::stop(u32, u32) { return false; }

std::span<GpuProgress> Vertex::progress() const { return {kpqShared.vertex->progress, 1}; }
