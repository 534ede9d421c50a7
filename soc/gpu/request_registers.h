// Registers for requests to the GPU: the firmware writes a bit, and the GPU changes a bit when it has finished.
#pragma once
#include "soc/storage.h"

namespace soc {

class GpuRequestRegisters : public RegisterStorage {
 public:
  // If true, the GPU only responds while the firmware keeps it awake.
  bool sleeps = false;

  u64 read(u64 offset, int width) override;

 private:
  bool is_awake() const;
};

}  // namespace soc
