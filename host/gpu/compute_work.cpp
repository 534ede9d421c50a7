#include "host/gpu/compute_work.h"

namespace host {

void fill_compute_records(SharedRecord<ComputeWorkRecords> records, const GpuWork& work,
                          const WorkParameters& parameters, SharedRecord<GpuComputeMasterState> block) {
  ComputeWorkRecords& it = *records.record;
  const GpuPointer<GpuComputeInstance> instances{block.address_of(block->instance)};
  const GpuPointer<GpuStoredComputeWork> stored{records.address_of(it.stored)};
  it.stored = {};
  it.values[0] = work.duration;
  it.values[1] = work.identifier;
  it.stream = make_stream(
      parameters,
      GpuComputeStartCommand{.word = command_word(KPQSKUCommandTypeComputeStart),
                             .long_words = {records.address_of(it.values)},
                             .instances = instances,
                             .stored = stored},
      kComputeWorkDone,
      GpuComputeEndCommand{
          .word = command_word(KPQSKUCommandTypeComputeEnd), .instances = instances, .stored = stored});
  it.work = {.kind = kComputeWork, .target = target_of(work), .completion = parameters.completion};
  set_stream(it.work, work, parameters, records.member(it.stream));
}

}  // namespace host
