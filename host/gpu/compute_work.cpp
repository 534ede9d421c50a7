#include "host/gpu/compute_work.h"

namespace host {

void describe_compute_work(Placed<ComputeWorkRecords> records, const GpuWork& work, const WorkPlace& place,
                           Placed<GpuComputeBlock> block) {
  constexpr u32 kComputeDone = 1;
  ComputeWorkRecords& it = *records.record;
  const GpuCompletion& completion = place.completion;
  const GpuPointer<GpuComputeInstance> instances{block.address_of(block->instance)};
  const GpuPointer<GpuStoredCompute> stored{records.address_of(it.stored)};
  it.stored = {};
  it.values[0] = work.duration;
  it.values[1] = work.identifier;
  it.stream = {
      .begins = take_times(place, true),
      .start = {.word = stream_word(KPQSKUCommandTypeComputeStart),
                .long_words = {records.address_of(it.values)},
                .instances = instances,
                .context = place.context,
                .resumes = {stored.address},
                .identifier = completion.tag},
      .wait = wait_for(kComputeDone),
      .ends = take_times(place, false),
      .end = {.word = stream_word(KPQSKUCommandTypeComputeEnd),
              .instances = instances,
              .stored = stored,
              .identifier = completion.tag,
              .stamp_word = completion.stamp_word,
              .stamp = completion.stamp,
              .resume = -static_cast<s32>(offsetof(ComputeWorkRecords::Stream, end))},
      .retire = stream_word(KPQSKUCommandTypeRetire),
  };
  it.work = {.kind = kComputeWork, .target = target_of(work), .completion = completion};
  set_stream(it.work, work, place, records.part(it.stream));
}

}  // namespace host
