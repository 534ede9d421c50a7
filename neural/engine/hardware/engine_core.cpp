#include "neural/engine/hardware/engine_core.h"

#include "neural/engine/hardware/identification.h"
#include "neural/framework/reports/trace_buffer.h"

namespace {
union CoreReset {
  static constexpr u32 offset = 4;
  u32 word = 0;
  Bit32<2> held;
};
union KernelConfiguration {
  static constexpr u32 offset = 0x8800;
  u32 word = 0;
  Bit32<12> keeps_kernel_for_next_task;
  Bit32<14> uses_previous_kernel;
};
}  // namespace

CVrbNEDrv::CVrbNEDrv(Registers engine, Registers block)
    : CDeviceDriver("VrbNEDrv", nullptr, engine), block_(block), revision_(ChipRevGet()) {}

int CVrbNEDrv::Reset() {
  CoreReset reset;
  reset.held = 1;
  write(block_, reset);
  write(block_, CoreReset());
  return 0;
}

bool CVrbNEDrv::isRewindMode() const {
  if (!revision_) return false;
  const auto kernel = read<KernelConfiguration>(registers());
  NEURAL_TRACE(*this, "kernelCfg 0x%x KeepKernel %d UsePrevKernel %d", kernel.word,
               +kernel.keeps_kernel_for_next_task, +kernel.uses_previous_kernel);
  return kernel.keeps_kernel_for_next_task;
}
