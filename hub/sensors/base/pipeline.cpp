#include "hub/sensors/base/pipeline.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "hub/framework/log.h"

void PipelineEvent::useBuffer(std::span<std::byte> buffer) {
  if (buffer.size() < geometry_.size) HMX_assert_fail(buffer.size());
  std::ranges::fill(buffer, std::byte{});
  buffer_ = buffer;
  u32 offset = 0;
  const auto place = [&](u32 size) {
    return EntryPart{std::exchange(offset, offset + HMX_buffer_geometry::rounded(size)), size, 0};
  };
  for (Entry& entry : entries()) {
    entry.header = place(geometry_.header_size);
    entry.payload = place(geometry_.payload_size);
  }
}

void PipelineEvent::write_report(std::span<const std::byte> report) {
  EntryPart& place = entries()[0].header;
  if (report.size() > place.size) HMX_assert_fail(report.size());
  std::memcpy(bytes_of(place).data(), report.data(), report.size());
  place.used = static_cast<u32>(report.size());
}

PipelineEvent* PipelineEvent::retain() {
  if (!is_callers_) return this;
  auto* const copy = new PipelineEvent(geometry_, std::span(new std::byte[buffer_.size()], buffer_.size()));
  std::ranges::copy(buffer_, copy->buffer_.begin());
  copy->is_callers_ = false;
  return copy;
}

void PipelineEvent::release() {
  if (is_callers_) return;
  delete[] buffer_.data();
  delete this;
}

void PipelineManager::Stage::trim_queue(u32 max_count) {
  for (; count > max_count; --count) {
    PipelineEvent* const oldest = queue.first();
    queue.remove(oldest);
    oldest->release();
  }
}
void PipelineManager::Stage::trim() {
  const u32 limit = consumer.max_queued_events();
  if (!limit) HMX_assert_fail(limit);
  trim_queue(limit - 1);
}
void PipelineManager::Stage::append(PipelineEvent& event) {
  trim();
  queue.append(event.retain());
  ++count;
}

void PipelineManager::append(PipelineConsumer& consumer) { stages_.append(new Stage(consumer)); }

void HMX_pipeline_drop_queued(PipelineManager& pipeline) {
  for (PipelineManager::Stage& stage : pipeline.stages_) stage.trim_queue(0);
}

void HMX_pipeline_summarize(PipelineManager& pipeline) {
  HMX_buffer_geometry geometry{1, pipeline.report_size, 0};
  for (const PipelineManager::Stage& stage : pipeline.stages_) {
    const HMX_buffer_geometry needs = stage.consumer.required_geometry();
    geometry = {std::max(geometry.count, needs.count), std::max(geometry.header_size, needs.header_size),
                geometry.payload_size + HMX_buffer_geometry::rounded(needs.payload_size)};
  }
  pipeline.geometry_ = geometry;
}

void PipelineManager::run(PipelineEvent& event) {
  while (process_waiting_event()) {
  }
  for (Stage& stage : stages_)
    if (stage.count || !stage.consumer.try_process(event)) return stage.append(event);
  finish(event);
}

// Passes waiting events to the stages. Starts with the last stage, so that each stage has as much space as possible for
// events of the previous stage.
bool PipelineManager::process_waiting_event() {
  bool has_moved = false;
  for (Stage* stage = stages_.last_or_null(); stage; stage = stages_.before(stage))
    while (stage->count && stage->consumer.try_process(*stage->queue.first())) {
      PipelineEvent& event = *stage->queue.first();
      stage->queue.remove(&event);
      --stage->count;
      has_moved |= stages_.after(stage) != nullptr;
      forward_event(*stage, event);
    }
  return has_moved;
}

void PipelineManager::forward_event(Stage& from, PipelineEvent& event) {
  if (Stage* const next = stages_.after(&from)) return next->append(event);
  finish(event);
}

void PipelineManager::finish(PipelineEvent& event) {
  if (sink_) sink_(context_, event);
  event.release();
}
