// A fault report contains a unit of the GPU, and for page faults also a translation context. The fault is attributed to
// the work that runs there.
#include "gpu/hardware/gpu.h"
#include "gpu/hardware/interrupts.h"
#include "gpu/memory/init_data.h"
#include "gpu/performance/performance_state.h"
#include "gpu/recovery/fault_finder.h"
#include "gpu/reports/log.h"
#include "gpu/work/data_master.h"

namespace {
union PageFault {
  static constexpr u32 offset = 0x17040;
  u64 word = 0;
  Bit64<0> is_valid;
  Field64<8, 15> requestor;
  Field64<16, 21> context;
};
union Error {
  static constexpr u32 offset = 0x11108;
  u64 word = 0;
  Bit64<0> is_valid;
  Field64<2, 4> unit;
};

// The data master that each PageFault::requestor works for: v(ertex), p(ixel), c(ompute), or a(ny). Requestors with a
// dot never access memory.
constexpr char kDataMasterOfRequestors[] =
    ".avcpa........a."
    "aapa..vvvvppppp."
    "aapa..vvvvppppp."
    "aapa..vvvvppppp."
    "aapa..vvvvppppp."
    "aapa......ppppp."
    "aapa......ppppp."
    "aapa......ppppp."
    "aapa......ppppp";
constexpr u32 kRequestorCount = sizeof kDataMasterOfRequestors - 1, kUnnamedRequestorId = 0xFF;
static_assert(kRequestorCount == 143);

// For each data master, the register that selects an instance, and the one that contains the translation context of its
// work. Compute has a single instance.
constexpr struct {
  u32 select, context;
} kInstanceRegisters[kDataMasterCount] = {
    {VertexInstanceSelect::offset, 0x10208}, {PixelInstanceSelect::offset, 0x10210}, {0, 0x10200}};

class SavedSelectRegisters {
 public:
  ~SavedSelectRegisters() {
    for (const u32 d : {kVertex, kPixel})
      write_register32(address(d),
                       selected_[d] & kAllInstancesSelector ? kAllInstancesSelector : selected_[d] & 3);
  }

 private:
  static u64 address(u32 data_master) { return kpqGpu.base + kInstanceRegisters[data_master].select; }

  const u32 selected_[2] = {read_register32(address(kVertex)), read_register32(address(kPixel))};
};

u32 translation_context_of(u32 data_master, u32 instance) {
  const auto& [select, context] = kInstanceRegisters[data_master];
  if (select) write_register32(kpqGpu.base + select, instance);
  return WorkContext{read_register32(kpqGpu.base + context)}.translation_context;
}

void record_data_master(GpuRecoveryRecord& info, u32 data_master) {
  info.has_data_master = 1;
  info.data_master = data_master;
}

// Finds the data master's running work in this translation context, and stores the last match for the report to the
// host. Returns whether there is such work.
bool record_running_work(GpuRecoveryRecord& info, u32 data_master, u32 context) {
  info.matches = 0;
  for (u32 i = 0; i < kGpuInstanceCounts[data_master]; ++i) {
    if (!kpqDataMasters[data_master]->is_running(i) || translation_context_of(data_master, i) != context)
      continue;
    record_data_master(info, data_master);
    info.has_instance = 1;
    info.instance = i;
    ++info.matches;
  }
  return info.matches;
}

void record_page_fault(GpuRecoveryRecord& info) {
  const auto fault = read<PageFault>(kpqGpu);
  const u32 requestor = static_cast<u32>(fault.requestor), context = static_cast<u32>(fault.context);
  if (!fault.is_valid || (requestor >= kRequestorCount && requestor != kUnnamedRequestorId)) return;
  switch (requestor == kUnnamedRequestorId ? 'a' : kDataMasterOfRequestors[requestor]) {
    case 'v': record_running_work(info, kVertex, context); break;
    case 'p': record_running_work(info, kPixel, context); break;
    case 'c': record_running_work(info, kCompute, context); break;
    case 'a':
      for (const u32 d : {kVertex, kPixel, kCompute})
        if (record_running_work(info, d, context)) break;
      break;
    default: kpqLog("Unexpected page fault requestor (%u)", requestor);
  }
}

void record_faulty_unit(GpuRecoveryRecord& info) {
  constexpr u32 kNoDataMaster = kDataMasterCount;
  constexpr u32 kUnits[] = {kPixel, kPixel, kPixel, kNoDataMaster, kVertex, kVertex, kCompute, kNoDataMaster};
  const auto error = read<Error>(kpqGpu);
  if (const u32 data_master = kUnits[error.unit]; error.is_valid && data_master != kNoDataMaster)
    record_data_master(info, data_master);
}

void clear_fault(GpuRecoveryRecord& info) {
  info.has_queue = 0;
  info.has_data_master = 0;
  info.has_instance = 0;
}
}  // namespace

// Takes the lock, so that other threads first finish starting their work on the GPU. Otherwise that work would be lost
// without being reported.
void record_fault_cause(GpuRecoveryRecord& info) {
  constexpr u32 kVariant2 = 2;
  if (!kpqPerformanceState) return;
  const LockGuard lock(kpqWorkStateLock);
  const SavedSelectRegisters guard;
  if (kpqConfiguration.variant == kVariant2 && kpqRecoveryCause & kVariant2InterruptsMask) {
    clear_fault(info);
    record_faulty_unit(info);
  }
  if (kpqRecoveryCause & kPageFault) {
    clear_fault(info);
    record_page_fault(info);
  }
}
