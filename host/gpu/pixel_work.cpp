#include "host/gpu/pixel_work.h"

namespace host {
namespace {
constexpr u32 kPixelDone = 1 << 4;
constexpr u64 kWithoutBuffer = 1 << 1;

template <u64 count>
void describe(const GpuWork& work, const u32 (&registers)[count], u64 (&values)[count]) {
  value_for(0x10008, registers, values) = work.duration;
  value_for(0x10018, registers, values) = work.identifier;
  value_for(0x10038, registers, values) = work.geometry ? 0 : kWithoutBuffer;
}
}  // namespace

void describe_pixel_work(Placed<PixelWorkRecords> records, const GpuWork& work, const WorkPlace& place,
                         Placed<GpuPixelBlock> block) {
  PixelWorkRecords& it = *records.record;
  const GpuCompletion& completion = place.completion;
  const GpuBuffer& buffer = *work.geometry->buffer;
  const GpuPointer<GpuPixelInstance> instances{block.address_of(block->instances)};
  const GpuPointer<GpuStoredPixel> stored{records.address_of(it.stored)};
  const GpuPointer<GpuPixelWork> record{records.address_of(it.work)};
  const GpuPointer<u32> is_part{record.address + offsetof(GpuPixelWork, partial_render_requested)};
  it.stored = {};
  it.is_skipped = work.is_skipped;
  it.stop_requested = 0;
  describe(work, kPixelLongWords, it.long_words);
  it.stream = {
      .begins = take_times(place, true),
      .start = {.word = stream_word(KPQSKUCommandTypeFragmentStart),
                .words = {records.address_of(it.words)},
                .long_words = {records.address_of(it.long_words)},
                .geometry = work.geometry->state,
                .instances = instances,
                .partial_render_requested = is_part,
                .partial_renders = {record.address + offsetof(GpuPixelWork, partial_renders)},
                .is_skipped = {records.address_of(it.is_skipped)},
                .context = place.context,
                .work = record,
                .buffer_id = static_cast<u32>(buffer.id),
                .stored = stored,
                .identifier = completion.tag},
      .wait = wait_for(kPixelDone),
      .ends = take_times(place, false),
      .end = {.word = stream_word(KPQSKUCommandTypeFragmentEnd),
              .identifier = completion.tag,
              .stamp_word = completion.stamp_word,
              .stamp = completion.stamp,
              .geometry = work.geometry->state,
              .buffer = buffer.record,
              .instances = instances,
              .stop_requested = {records.address_of(it.stop_requested)},
              .renders_part = is_part,
              .work = record,
              .stored = stored,
              .resume = -static_cast<s32>(offsetof(PixelWorkRecords::Stream, end))},
      .retire = stream_word(KPQSKUCommandTypeRetire),
  };
  it.work = {.kind = kPixelWork,
             .target = target_of(work),
             .buffer = buffer.record,
             .geometry = work.geometry->state,
             .wants_attention = work.wants_attention,
             .completion = completion};
  set_stream(it.work, work, place, records.part(it.stream));
}

void describe_plain_pixel_work(Placed<PlainPixelWorkRecords> records, const GpuWork& work,
                               const WorkPlace& place, Placed<GpuPixelBlock> block) {
  PlainPixelWorkRecords& it = *records.record;
  const GpuCompletion& completion = place.completion;
  const GpuPointer<GpuPixelInstance> instances{block.address_of(block->instances)};
  const GpuPointer<GpuStoredPixel> stored{records.address_of(it.stored)};
  it.stored = {};
  describe(work, kPlainPixelLongWords, it.long_words);
  it.stream = {
      .begins = take_times(place, true),
      .start = {.word = stream_word(KPQSKUCommandTypeFragmentStart2),
                .words = {records.address_of(it.words)},
                .long_words = {records.address_of(it.long_words)},
                .instances = instances,
                .context = place.context,
                .is_skipped = work.is_skipped,
                .stored = stored,
                .identifier = completion.tag},
      .wait = wait_for(kPixelDone),
      .ends = take_times(place, false),
      .end = {.word = stream_word(KPQSKUCommandTypeFragmentEnd2),
              .instances = instances,
              .is_finished = work.is_skipped,
              .stored = stored,
              .identifier = completion.tag,
              .stamp_word = completion.stamp_word,
              .stamp = completion.stamp,
              .resume = -static_cast<s32>(offsetof(PlainPixelWorkRecords::Stream, end))},
      .retire = stream_word(KPQSKUCommandTypeRetire),
  };
  it.work = {.kind = kPlainPixelWork, .target = target_of(work), .completion = completion};
  set_stream(it.work, work, place, records.part(it.stream));
}

}  // namespace host
