// The vertex data master.
#pragma once
#include "gpu/data_masters/data_master.h"

class Vertex : public DataMaster {
 public:
  constexpr Vertex() : DataMaster(kVertex) {}

  bool accept(Channel& channel, Entry& entry) override;
  bool complete(Completion& completion, Channel& channel, Entry& entry) override;
  bool is_running(u32 instance) const override;
  bool stop(u32 instance, u32 reason) override;
  std::span<GpuProgress> progress() const override;
};
extern Vertex kpqVertex;
