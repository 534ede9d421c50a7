#include "gpu/checks/pipes.h"

#include <algorithm>
#include <span>

#include "gpu/hardware/gpu.h"
#include "gpu/memory/init_data.h"
#include "gpu/reports/log.h"
#include "gpu/work/channel.h"

namespace {
// Each selects the pipe whose registers in one of the following lists are accessible.
using RequestPipeSelect = WordRegister<0x112D8>;
using StatePipeSelect = WordRegister<0x11000>;

struct DumpedRegister {
  const char* format;
  u32 offset;
};
constexpr DumpedRegister kPipeRequestRegisters[] = {
    {"KPW_CR_USC_VDM_SERV: 0x%llx", 0x11218},
    {"KPW_CR_USC_PDM_SERV: 0x%llx", 0x11228},
    {"KPW_CR_USC_CDM_SERV: 0x%llx", 0x11238},
};
constexpr DumpedRegister kStateRegisters[] = {
    {"KPW_CR_USC_VDM_DEBUG_STATUS: 0x%llx", 0x11240},
    {"KPW_CR_USC_PDM_DEBUG_STATUS: 0x%llx", 0x11250},
    {"KPW_CR_USC_CDM_DEBUG_STATUS: 0x%llx", 0x11260},
};

template <typename Select>
void dump(u32 pipe, std::span<const DumpedRegister> lines) {
  write(kpqGpu, Select{pipe});
  for (const auto& [format, offset] : lines)
    kpqLog(format, static_cast<unsigned long long>(read_register64(kpqGpu.base + offset)));
}
}  // namespace

void dump_pipes() {
  if (!kpqStateArea->settings.dump_pipes) return;
  const LockGuard lock(kpqWorkStateLock);
  constexpr u32 kMax = 64;
  for (u32 pipe = 0; pipe < std::min(kpqConfiguration.pipes, kMax); ++pipe) {
    kpqLog("===================================");
    kpqLog("   USC Pipe %u State Overview", pipe);
    kpqLog("===================================");
    dump<RequestPipeSelect>(pipe, kPipeRequestRegisters);
    dump<StatePipeSelect>(pipe, kStateRegisters);
  }
  kpqStateArea->settings.dump_pipes = 0;
}
