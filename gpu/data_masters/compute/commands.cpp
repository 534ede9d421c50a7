// The commands that start and end compute work.
#include "gpu/data_masters/compute/compute.h"
#include "gpu/data_masters/compute/registers.h"
#include "gpu/data_masters/start.h"
#include "gpu/reports/event_ring.h"
#include "gpu/threads/events.h"

Stream::Action start_compute_work(Stream& stream) {
  const auto command = stream.command<GpuComputeStartCommand>();
  const bool resumes = stream.record(command.stored)->is_stored;
  write(kpqGpu, ComputeContext{make_context_word(command)});
  write_registers(stream, command.long_words, kComputeWork64BitRegisters);
  if (resumes) report(GpuEvent::kComputeContextSwitched, command.identifier, 1, 0, command.context.address);
  report(GpuEvent::kComputeWorkStarted, command.identifier, 0,
         pack_work_start_details(stream, command.trace, 0), command.context.address);

  GpuComputeInstance& instance = stream.record(command.instances, stream.instance + 1)[stream.instance];
  instance.stop_reason = 0;
  instance.state = GpuComputeInstance::kRunning;
  instance.context = command.context.address;
  if (resumes) {
    constexpr u64 kTimeout = 12;
    write_release(kpqGpu, ComputeResumeRequest{1});
    wait_for_handshake([] { return !(read<ComputeResumeRequest>(kpqGpu).word & 1); }, kTimeout);
  } else {
    write_release(kpqGpu, ComputeKick{1});
  }
  return stream.advance(sizeof command);
}

Stream::Action end_compute_work(Stream& stream) {
  const auto command = stream.command<GpuComputeEndCommand>();
  GpuComputeInstance& instance = stream.record(command.instances, stream.instance + 1)[stream.instance];
  report(GpuEvent::kComputeWorkEnded, command.identifier, 0, stream.instance, command.trace);
  const bool is_slice_over = instance.stop_requested == 1;
  if (instance.state == GpuComputeInstance::kDiscarded) {
    report(GpuEvent::kWorkDiscarded, kCompute, command.identifier, stream.instance);
  } else {
    if (is_slice_over) modify<ComputeTimeSlice>(kpqGpu, [](ComputeTimeSlice& slice) { slice.is_over = 0; });
    if (read<ComputeStatus>(kpqGpu).has_stopped && !is_slice_over) {
      stream.record(command.stored)->is_stored = 1;
      report(GpuEvent::kComputeContextSwitched, command.identifier, 0, 0, command.trace);
      instance = {};
      return stream.stop(command.resume);
    }
  }
  instance = {};
  stream.finish(command.stamp_word, command.stamp);
  return stream.advance(sizeof command);
}
