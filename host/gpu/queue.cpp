#include "host/gpu/queue.h"

#include <stdexcept>
#include <utility>

#include "host/gpu/compute_work.h"
#include "host/gpu/driver.h"
#include "host/gpu/pixel_work.h"
#include "host/gpu/vertex_work.h"

namespace host {
namespace {
// Size of the record that the firmware keeps for each entry of a queue.
constexpr u64 kFirmwareEntrySize = 72;

// Returns a mask for the counters of all less urgent levels, which have higher numbers. The firmware keeps a 16-bit
// counter for each of the four levels.
constexpr u64 lower_priority_mask(u32 level) {
  return level + 1 < kGpuPriorityLevelCount ? ~u64{0} << 16 * (level + 1) : 0;
}
}  // namespace

// All records of a work item, stored at the index of its entry.
struct GpuQueue::WorkRecords {
  alignas(32) GpuBarrier barriers[kMaxBarriers];
  alignas(32) GpuStampCommand stamp_command;
  alignas(32) GpuGrowParameterBufferCommand grow;
  GpuWorkPeriod times;
  GpuTimeRange range;
  union {
    VertexWorkRecords vertex;
    PixelWorkRecords pixel;
    StandalonePixelWorkRecords standalone_pixel;
    ComputeWorkRecords compute;
  };
};

GpuQueue::GpuQueue(GpuDriver& driver, u32 channel, GpuDataMaster data_master, u32 level)
    : channel(channel),
      data_master(data_master),
      level(level),
      driver_(driver),
      stamp_(driver.pool.add<u32>()),
      ring_(driver.pool.add<GpuCommandRing>()),
      commands_(driver.pool.add<u64>(kCommandCapacity)),
      time_slice_(driver.pool.add<GpuTimeSlice>()),
      targets_(driver.pool.add<GpuWorkTargetList>()),
      context_(driver.pool.add<GpuChannelContext>()),
      usage_(driver.pool.add<u64>()),
      slots_(driver.pool.add<WorkRecords>(kGpuChannelEntryCount)) {
  ring_->size = kCommandCapacity;
  *time_slice_.record = {.group = GpuTimeSlice::kNone, .slot = GpuTimeSlice::kNone, .is_new = 1};
  context_->ring = ring_;
  context_->commands = commands_;
  context_->entries = driver.pool.add<u8>(kFirmwareEntrySize * kGpuChannelEntryCount).address;
  context_->channel = GpuChannelContext::kUnbound;
  context_->level = level;
  context_->outranked = lower_priority_mask(level);
  context_->time_slice = time_slice_;
  context_->targets = targets_;
}

GpuSharedTarget GpuQueue::add_render_target(u32 commands) {
  const GpuSharedTarget target{driver_.pool.add<GpuWorkTarget>(), driver_.pool.add<u32>()};
  *target.commands.record = commands;
  target.record->stamp_word = target.commands;
  target.record->sequence = static_cast<u32>(render_targets_.size()) + 1;
  target.record->limit = ~u32{0};
  render_targets_.push_back(target);
  return target;
}

void GpuQueue::set_first_stamp(u32 stamp) {
  submitted_ = stamp / kGpuStampStep;
  *stamp_.record = stamp;
}

bool GpuQueue::has_space() const {
  return (submitted_ * kGpuStampStep - *stamp_.record) / kGpuStampStep < kGpuChannelEntryCount - 1;
}

void GpuQueue::discard_work() {
  *stamp_.record = submitted_ * kGpuStampStep;
  ring_->read = context_->scanned = context_->write = next_command_;
  context_->channel = GpuChannelContext::kUnbound;
  context_->accepted = context_->unacknowledged = 0;
  has_barriers_ = false;
  *targets_.record = {};
  for (const GpuSharedTarget& target : render_targets_) {
    GpuWorkTarget& record = *target.record.record;
    if (record.is_listed)
      record = {.stamp_word = target.commands,
                .sequence = record.sequence,
                .commands = *target.commands.record,
                .limit = record.limit};
  }
}

GpuWorkPeriod GpuQueue::times_of(const GpuStamp& stamp) const {
  return slots_[gpu_channel_entry(stamp.value)]->times;
}

void GpuQueue::add_command(u64 address) {
  *commands_[next_command_].record = address;
  next_command_ = (next_command_ + 1) % kCommandCapacity;
}

u64 GpuQueue::fill_work_records(SharedRecord<WorkRecords> slot, const GpuWork& work,
                                const GpuCompletion& completion) {
  WorkRecords& it = *slot.record;
  if (work.duration == 0) {
    it.stamp_command = {.kind = kStampCommand, .data_master = data_master, .completion = completion};
    return slot.address_of(it.stamp_command);
  }
  it.times = {};
  it.range = {{slot.address_of(it.times.begin)}, {slot.address_of(it.times.end)}};
  const WorkParameters parameters{completion, context_, driver_.pool, usage_, slot.member(it.range)};
  if (data_master == kVertex) {
    fill_vertex_records(slot.member(it.vertex), work, parameters, driver_.vertex);
    return slot.address_of(it.vertex.work);
  }
  if (data_master == kCompute) {
    fill_compute_records(slot.member(it.compute), work, parameters, driver_.compute);
    return slot.address_of(it.compute.work);
  }
  if (!work.geometry) {
    fill_standalone_pixel_records(slot.member(it.standalone_pixel), work, parameters, driver_.pixel);
    return slot.address_of(it.standalone_pixel.work);
  }
  fill_pixel_records(slot.member(it.pixel), work, parameters, driver_.pixel);
  return slot.address_of(it.pixel.work);
}

void GpuQueue::grow_buffer(SharedRecord<WorkRecords> slot, const GpuWork& work, u32 stamp) {
  GpuBuffer& buffer = *work.geometry->buffer;
  if (buffer.blocks_announced != buffer.blocks()) {
    slot->grow = {.kind = kGrowParameterBuffer,
                  .buffer_id = static_cast<s32>(buffer.id),
                  .buffer = buffer.record,
                  .stamp = stamp};
    add_command(slot.address_of(slot->grow));
    buffer.blocks_announced = buffer.blocks();
  }
  ++*buffer.issued.record;
}

// Adds the barriers for the next work item.
void GpuQueue::add_barriers(const GpuWork& work) {
  if (!has_space() || work.after.size() > kMaxBarriers)
    throw std::length_error("the queue is full, or the work has more than " + std::to_string(kMaxBarriers) +
                            " barriers");
  const u32 stamp = (submitted_ + 1) * kGpuStampStep;
  const SharedRecord<WorkRecords> slot = slots_[gpu_channel_entry(stamp)];
  for (u32 i = 0; i < work.after.size(); ++i) {
    const GpuStamp& awaited = work.after[i];
    GpuBarrier& barrier = slot->barriers[i];
    barrier = {.kind = kBarrier,
               .word = awaited.word,
               .value = awaited.value,
               .channel = awaited.channel,
               .stamp = stamp,
               .late = work.waits_unaccepted};
    add_command(slot.address_of(barrier));
  }
}

void GpuQueue::submit_barriers(const GpuWork& work) {
  add_barriers(work);
  has_barriers_ = true;
  push_commands();
}

GpuStamp GpuQueue::submit(const GpuWork& work) {
  if (!std::exchange(has_barriers_, false)) add_barriers(work);
  const GpuStamp stamp{stamp_, ++submitted_ * kGpuStampStep, channel};
  const SharedRecord<WorkRecords> slot = slots_[gpu_channel_entry(stamp.value)];
  if (data_master == kVertex && work.geometry) grow_buffer(slot, work, stamp.value);
  add_command(fill_work_records(
      slot, work,
      {.stamp_word = stamp_, .stamp = stamp.value, .channel = channel, .tag = static_cast<u32>(submitted_)}));
  push_commands();
  return stamp;
}

void GpuQueue::submit_command(u64 address) {
  add_command(address);
  push_commands();
}

void GpuQueue::push_commands() {
  driver_.push({.data_master = data_master, .context = context_, .write = next_command_, .channel = channel},
               level);
}

}  // namespace host
