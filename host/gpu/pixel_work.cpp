#include "host/gpu/pixel_work.h"

namespace host {
namespace {
constexpr u64 kModeWithoutParameterBufferBit = 1 << 1;

template <u64 count>
void describe(const GpuWork& work, const u32 (&registers)[count], u64 (&values)[count]) {
  value_for(0x10008, registers, values) = work.duration;
  value_for(0x10018, registers, values) = work.identifier;
  value_for(0x10038, registers, values) = work.geometry ? 0 : kModeWithoutParameterBufferBit;
}
}  // namespace

void fill_pixel_records(SharedRecord<PixelWorkRecords> records, const GpuWork& work,
                        const WorkParameters& parameters, SharedRecord<GpuPixelMasterState> block) {
  PixelWorkRecords& it = *records.record;
  const GpuBuffer& buffer = *work.geometry->buffer;
  const GpuPointer<GpuPixelInstance> instances{block.address_of(block->instances)};
  const GpuPointer<GpuStoredPixelWork> stored{records.address_of(it.stored)};
  const GpuPointer<GpuPixelWork> record{records.address_of(it.work)};
  const GpuPointer<u32> is_part{record.address + offsetof(GpuPixelWork, partial_render_requested)};
  it.stored = {};
  it.is_skipped = work.is_skipped;
  it.stop_requested = 0;
  describe(work, kPixelWork64BitRegisters, it.long_words);
  value_for(kPixelMemoryReturnModeRegister, kPixelWork32BitRegisters, it.words) = 1;
  it.stream = make_stream(
      parameters,
      GpuFragmentStartCommand{.word = command_word(KPQSKUCommandTypeFragmentStart),
                              .words = {records.address_of(it.words)},
                              .long_words = {records.address_of(it.long_words)},
                              .geometry = work.geometry->state,
                              .instances = instances,
                              .partial_render_requested = is_part,
                              .partial_renders = {record.address + offsetof(GpuPixelWork, partial_renders)},
                              .is_skipped = {records.address_of(it.is_skipped)},
                              .work = record,
                              .buffer_id = static_cast<u32>(buffer.id),
                              .stored = stored},
      kPixelWorkDone,
      GpuFragmentEndCommand{.word = command_word(KPQSKUCommandTypeFragmentEnd),
                            .geometry = work.geometry->state,
                            .buffer = buffer.record,
                            .instances = instances,
                            .stop_requested = {records.address_of(it.stop_requested)},
                            .renders_part = is_part,
                            .work = record,
                            .stored = stored});
  it.work = {.kind = kPixelWork,
             .target = target_of(work),
             .buffer = buffer.record,
             .geometry = work.geometry->state,
             .needs_acknowledgement = work.needs_acknowledgement,
             .completion = parameters.completion};
  set_stream(it.work, work, parameters, records.member(it.stream));
}

void fill_standalone_pixel_records(SharedRecord<StandalonePixelWorkRecords> records, const GpuWork& work,
                                   const WorkParameters& parameters,
                                   SharedRecord<GpuPixelMasterState> block) {
  StandalonePixelWorkRecords& it = *records.record;
  const GpuPointer<GpuPixelInstance> instances{block.address_of(block->instances)};
  const GpuPointer<GpuStoredPixelWork> stored{records.address_of(it.stored)};
  it.stored = {};
  describe(work, kStandalonePixelWork64BitRegisters, it.long_words);
  it.stream =
      make_stream(parameters,
                  GpuStandaloneFragmentStartCommand{.word = command_word(KPQSKUCommandTypeFragmentStart2),
                                                    .words = {records.address_of(it.words)},
                                                    .long_words = {records.address_of(it.long_words)},
                                                    .instances = instances,
                                                    .is_skipped = work.is_skipped,
                                                    .stored = stored},
                  kPixelWorkDone,
                  GpuStandaloneFragmentEndCommand{.word = command_word(KPQSKUCommandTypeFragmentEnd2),
                                                  .instances = instances,
                                                  .is_finished = work.is_skipped,
                                                  .stored = stored});
  it.work = {.kind = kStandalonePixelWork, .target = target_of(work), .completion = parameters.completion};
  set_stream(it.work, work, parameters, records.member(it.stream));
}

}  // namespace host
