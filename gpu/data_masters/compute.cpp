// The compute data master: one instance, and work that needs nothing from the others.
#include <iterator>

#include "gpu/hardware/gpu.h"
#include "gpu/reports/event_ring.h"
#include "gpu/streams/stream.h"
#include "gpu/threads/events.h"

bool kpqComputeAccept(GpuChannelContext&, GpuEntry& entry) {
  const auto& work = *reinterpret_cast<const GpuComputeWork*>(entry.command.get());
  entry.stream = entry.cursor = work.stream.address;
  return is_shared(work.stream);
}

Stream::Next start_compute(Stream& stream) {
  const auto& command = stream.command<GpuComputeStart>();
  WorkContext context;
  context.low = command.context_low;
  context.high = command.context_high;
  write(kpqGpu, ComputeContext{context.word});
  for (u32 i = 0; i < std::size(kComputeLongWords); ++i)
    write_register64(kpqGpu.base + kComputeLongWords[i], command.long_words[i]);
  report(GpuEvent::kComputeStarted, command.identifier, 0, stream.instance << 4 | command.trace << 8,
         command.context.address);
  write(kpqGpu, ComputeKick{1});
  GpuComputeInstance& instance = command.instances[stream.instance];
  instance.stop_reason = 0;
  instance.state = 1;
  instance.context = command.context.address;
  return stream.go_on(sizeof command);
}

Stream::Next end_compute(Stream& stream) {
  const auto& command = stream.command<GpuComputeEnd>();
  report(GpuEvent::kComputeEnded, command.identifier, 0, stream.instance, command.trace);
  command.instances[stream.instance] = {};
  stream.data_master.stamp_word = command.stamp_word;
  stream.data_master.stamp = command.stamp;
  kpqPostEvent(&kpqBackgroundEvents, 1 << kCompute);
  return stream.go_on(sizeof command);
}
