// The pixel data master.
#pragma once
#include "gpu/data_masters/data_master.h"

class Pixel : public DataMaster {
 public:
  constexpr Pixel() : DataMaster(kPixel) {}

  bool accept(Channel& channel, Entry& entry) override;
  bool complete(Completion& completion, Channel& channel, Entry& entry) override;
  bool is_running(u32 instance) const override;
  bool stop(u32 instance, u32 reason) override;
  std::span<GpuProgress> progress() const override;
};
extern Pixel kpqPixel;
