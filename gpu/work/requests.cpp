// What the host says about work and its measurement.
#include <iterator>

#include "gpu/hardware/gpu.h"
#include "gpu/hardware/work_setup.h"
#include "gpu/main/interrupt.h"
#include "gpu/memory/init_data.h"
#include "gpu/reports/event_ring.h"
#include "gpu/requests/control.h"
#include "gpu/threads/events.h"
#include "gpu/work/channel.h"

void set_up_gpu(const GpuDeviceControlCommand& command) {
  const auto& values = command.as<GpuSetUpGpu>().values;
  for (u32 i = 0; i < 2; ++i) kpqSharedTable->host_values[i] = values[i];
  kpqGpuWorkSetup();
  write(kpqGpu, InterruptEnable{kpqIrqEnableMask});
}

// The channel's completed work goes on to be counted when nothing is missing any more.
void acknowledge(const GpuDeviceControlCommand& command) {
  const auto& answer = command.as<GpuAcknowledgement>();
  GpuChannelContext* const context = host_record(answer.context);
  if (!context || !context->unacknowledged) return;
  --context->unacknowledged;
  report(GpuEvent::kAcknowledged, 0, answer.context.address, context->unacknowledged, answer.tag);
  if (context->unacknowledged) return;
  const u32 data_master = answer.data_master < kDataMasters ? answer.data_master : u32{kVertex};
  kpqPostEvent(kpqBackground, 1 << data_master);
}

void serve_latencies(const GpuDeviceControlCommand& command) {
  const auto& wanted = command.as<GpuLatencies>();
  GpuSharedTable& shared = *kpqSharedTable;
  if (wanted.index >= std::size(shared.latencies)) return;
  const u8 bit = static_cast<u8>(1 << wanted.index);
  switch (wanted.operation) {
    case GpuLatencies::kClear: shared.latencies[wanted.index] = {}; break;
    case GpuLatencies::kCount: shared.measured_latencies |= bit; break;
    case GpuLatencies::kIgnore: shared.measured_latencies &= static_cast<u8>(~bit); break;
    default: break;  // kPublish: the host sees them at any time
  }
}
