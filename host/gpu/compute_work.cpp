#include "host/gpu/compute_work.h"

#include <cstring>

#include "host/gpu/stream_word.h"

namespace host {

void describe_compute_work(Placed<ComputeWorkRecords> records, const GpuWork& work,
                           const GpuCompletion& completion, Placed<GpuChannelContext> context,
                           Placed<GpuComputeBlock> block, SharedPool& pool) {
  constexpr u32 kComputeDone = 1;
  ComputeWorkRecords& it = *records.record;
  const GpuPointer<GpuComputeInstance> instances{block.address_of(block->instance)};
  const GpuPointer<GpuStoredCompute> stored{records.address_of(it.stored)};
  it.stored = {};
  it.values[0] = work.duration;
  it.values[1] = work.identifier;
  it.stream = {
      .start = {.word = stream_word(KPQSKUCommandTypeComputeStart),
                .long_words = {records.address_of(it.values)},
                .instances = instances,
                .context = context,
                .resumes = {stored.address},
                .identifier = completion.tag},
      .wait = stream_word(KPQSKUCommandTypeWaitEvent) | kComputeDone << 6,
      .end = {.word = stream_word(KPQSKUCommandTypeComputeEnd),
              .instances = instances,
              .stored = stored,
              .identifier = completion.tag,
              .stamp_word = completion.stamp_word,
              .stamp = completion.stamp,
              .resume = -static_cast<s32>(offsetof(decltype(it.stream), end))},
      .retire = stream_word(KPQSKUCommandTypeRetire),
  };
  it.work = {
      .kind = kComputeWork,
      .target = work.target ? GpuPointer<GpuTarget>{work.target->record.address} : GpuPointer<GpuTarget>{},
      .stream = {records.address_of(it.stream)},
      .stream_size = sizeof it.stream,
      .completion = completion};
  if (work.program.empty()) return;
  const u64 size = work.program.size() * sizeof(u32);
  const Placed<u8> longer = pool.add<u8>(size + sizeof it.stream);
  std::memcpy(longer.record, work.program.data(), size);
  std::memcpy(longer.record + size, &it.stream, sizeof it.stream);
  it.work.stream = longer;
  it.work.stream_size = static_cast<u32>(size + sizeof it.stream);
}

}  // namespace host
