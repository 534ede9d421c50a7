// Registers of the GPU that answer: a bit that is written comes back changed when the GPU has done what it means.
#pragma once
#include "soc/storage.h"

namespace soc {

class GpuHandshakes : public Storage {
 public:
  // An answer may stay out until somebody keeps the GPU awake.
  bool sleeps = false;

  u64 read(u64 offset, int width) override;

 private:
  bool is_awake() const;
};

}  // namespace soc
