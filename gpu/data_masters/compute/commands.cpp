// The commands that start and end compute work.
#include <iterator>

#include "gpu/data_masters/compute/compute.h"
#include "gpu/data_masters/compute/registers.h"
#include "gpu/reports/event_ring.h"
#include "gpu/streams/stream.h"
#include "gpu/threads/events.h"

Stream::Next start_compute(Stream& stream) {
  const auto command = stream.command<GpuComputeStart>();
  const u64* const values = stream.record(command.long_words, std::size(kComputeLongWords));
  const bool resumes = *stream.record(command.resumes);
  WorkContext context;
  context.low = command.context_low;
  context.high = command.context_high;
  write(kpqGpu, ComputeContext{context.word});
  for (u32 i = 0; i < std::size(kComputeLongWords); ++i)
    write_register64(kpqGpu.base + kComputeLongWords[i], values[i]);
  if (resumes) report(GpuEvent::kComputeContext, command.identifier, 1, 0, command.context.address);
  report(GpuEvent::kComputeStarted, command.identifier, 0, stream.instance << 4 | command.trace << 8,
         command.context.address);

  GpuComputeInstance& instance = stream.record(command.instances, stream.instance + 1)[stream.instance];
  instance.stop_reason = 0;
  instance.state = GpuComputeInstance::kRuns;
  instance.context = command.context.address;
  if (resumes) {
    constexpr u64 kPatience = 12;
    write(kpqGpu, ComputeResume{1});
    force_handshake([] { return !(read<ComputeResume>(kpqGpu).word & 1); }, kPatience);
  } else {
    write(kpqGpu, ComputeKick{1});
  }
  return stream.go_on(sizeof command);
}

Stream::Next end_compute(Stream& stream) {
  const auto command = stream.command<GpuComputeEnd>();
  GpuComputeInstance& instance = stream.record(command.instances, stream.instance + 1)[stream.instance];
  report(GpuEvent::kComputeEnded, command.identifier, 0, stream.instance, command.trace);
  const bool is_slice_over = instance.stop_requested == 1;
  if (instance.state == GpuComputeInstance::kDiscarded) {
    report(GpuEvent::kWorkDiscarded, kCompute, command.identifier, stream.instance);
  } else {
    if (is_slice_over) modify<ComputeSlice>(kpqGpu, [](ComputeSlice& slice) { slice.is_over = 0; });
    if (read<ComputeStatus>(kpqGpu).has_stopped && !is_slice_over) {
      stream.record(command.stored)->is_stored = 1;
      report(GpuEvent::kComputeContext, command.identifier, 0, 0, command.trace);
      instance = {};
      return stream.stop(command.resume);
    }
  }
  instance = {};
  stream.finish(command.stamp_word, command.stamp);
  return stream.go_on(sizeof command);
}
