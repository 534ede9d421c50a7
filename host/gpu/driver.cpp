#include "host/gpu/driver.h"

#include "gpu/protocol/init_data.h"

namespace host {
namespace {
// How compute work is run: start it, wait for its end, write its stamp.
struct [[gnu::packed]] ComputeStream {
  GpuComputeStart start;
  u32 wait;
  GpuComputeEnd end;
  u32 retire;
};
constexpr u32 kComputeDone = 1;

u32 stream_word(KPQSKUCommandType type) {
  GpuStreamWord word;
  word.type = type;
  return word.word;
}
}  // namespace

// All that a piece of work needs, at the place of its entry.
struct GpuQueue::Slot {
  alignas(32) GpuBarrier barriers[kMostBarriers];
  alignas(32) GpuStampOnly stamp_only;
  alignas(32) GpuComputeWork compute;
  alignas(8) u64 long_words[std::size(kComputeLongWords)];
  ComputeStream stream;
};

GpuQueue::GpuQueue(GpuDriver& driver, u32 channel, GpuDataMaster data_master, u32 level)
    : data_master(data_master),
      level(level),
      driver_(driver),
      channel_(channel),
      stamp_(driver.pool_.add<u32>()),
      ring_(driver.pool_.add<GpuCommandRing>()),
      commands_(driver.pool_.add<u64>(kCommands)),
      time_slice_(driver.pool_.add<GpuTimeSlice>()),
      context_(driver.pool_.add<GpuChannelContext>()),
      slots_(driver.pool_.add<Slot>(kGpuChannelEntries)) {
  ring_->size = kCommands;
  *time_slice_.record = {.group = GpuTimeSlice::kNone, .place = GpuTimeSlice::kNone, .is_new = 1};
  context_->ring = ring_;
  context_->commands = commands_;
  context_->entries = driver.pool_.add<GpuEntry>(kGpuChannelEntries);
  context_->channel = GpuChannelContext::kUnbound;
  context_->level = level;
  context_->time_slice = time_slice_;
}

bool GpuQueue::has_room() const {
  return submitted_ - *stamp_.record / kGpuStampStep < kGpuChannelEntries - 1;
}

void GpuQueue::add_command(u64 address) {
  *commands_[next_command_].record = address;
  next_command_ = (next_command_ + 1) % kCommands;
}

void GpuQueue::describe(Placed<Slot> slot, const GpuWork& work, const GpuCompletion& completion) {
  Slot& it = *slot.record;
  if (work.duration == 0) {
    it.stamp_only = {.kind = kStampOnly, .data_master = data_master, .completion = completion};
    return add_command(slot.address_of(it.stamp_only));
  }
  if (data_master != kCompute) throw std::invalid_argument("only compute work can run so far");
  it.long_words[0] = work.duration;
  it.long_words[1] = work.identifier;
  it.stream = {.start = {.word = stream_word(KPQSKUCommandTypeComputeStart),
                         .long_words = {slot.address_of(it.long_words)},
                         .instances = driver_.compute_instances_,
                         .context = context_,
                         .identifier = completion.tag},
               .wait = stream_word(KPQSKUCommandTypeWaitEvent) | kComputeDone << 6,
               .end = {.word = stream_word(KPQSKUCommandTypeComputeEnd),
                       .instances = driver_.compute_instances_,
                       .identifier = completion.tag,
                       .stamp_word = completion.stamp_word,
                       .stamp = completion.stamp},
               .retire = stream_word(KPQSKUCommandTypeRetire)};
  it.compute = {.kind = kComputeWork,
                .stream = {slot.address_of(it.stream)},
                .stream_size = sizeof it.stream,
                .completion = completion};
  add_command(slot.address_of(it.compute));
}

GpuStamp GpuQueue::submit(const GpuWork& work) {
  if (!has_room() || work.after.size() > kMostBarriers) throw std::length_error("too much work for a queue");
  const GpuStamp stamp{stamp_, ++submitted_ * kGpuStampStep, channel_};
  const Placed<Slot> slot = slots_[gpu_entry_of(stamp.value)];
  for (u32 i = 0; i < work.after.size(); ++i) {
    const GpuStamp& awaited = work.after[i];
    GpuBarrier& barrier = slot->barriers[i];
    barrier = {.kind = kBarrier,
               .word = awaited.word,
               .value = awaited.value,
               .channel = awaited.channel,
               .stamp = stamp.value};
    add_command(slot.address_of(barrier));
  }
  describe(
      slot, work,
      {.stamp_word = stamp_, .stamp = stamp.value, .channel = channel_, .tag = static_cast<u32>(submitted_)});
  driver_.push({.data_master = data_master, .context = context_, .write = next_command_, .channel = channel_},
               level);
  return stamp;
}

GpuDriver::GpuDriver(Session& session, SharedPool& pool, GpuSharedTable& table)
    : session_(session),
      pool_(pool),
      event_control_(pool.add<GpuRing>()),
      log_controls_(pool.add<GpuRing>(kGpuContexts)),
      event_records_(pool.add<GpuEventRecord>(kGpuEventRingEntries)),
      log_entries_(pool.add<GpuLogEntry>(kGpuContexts * kGpuLogRingEntries)),
      log_texts_(pool.add<GpuLogText>(kGpuContexts * kGpuLogRingEntries)),
      compute_instances_(pool.add<GpuComputeInstance>()) {
  for (GpuWorkRing& ring : table.work_rings) {
    work_rings_.push_back({pool.add<GpuRing>(), pool.add<GpuWorkEntry>(kGpuWorkRingEntries)});
    ring = {work_rings_.back().control, work_rings_.back().entries};
  }
  table.events = {event_control_, event_records_};
  table.log_controls = log_controls_;
  table.log_entries = log_entries_;
  table.log_texts = log_texts_;
  table.power = pool.add<GpuPowerRecord>();
  table.recovery = pool.add<GpuRecovery>();
  session.mailbox[kGpuMessageEndpoint].on_message([this](u64) { collect(); });
}

GpuQueue& GpuDriver::add_queue(GpuDataMaster data_master, u32 level) {
  return queues_.emplace_back(*this, static_cast<u32>(queues_.size()), data_master, level);
}

void GpuDriver::push(const GpuWorkEntry& entry, u32 level) {
  const auto& [control, entries] = work_rings_[gpu_work_ring(level, entry.data_master)];
  const u32 next = (control->write + 1) % kGpuWorkRingEntries;
  if (!session_.run_until([&] { return next != control->read; }))
    throw std::runtime_error("the firmware takes no work");
  *entries[control->write].record = entry;
  control->write = next;
  GpuDoorbell bell;
  bell.type = GpuDoorbell::kWork;
  bell.data_master = entry.data_master;
  bell.level = level;
  session_.mailbox[kGpuDoorbellEndpoint].send(bell.word);
}

void GpuDriver::collect() {
  for (GpuRing& ring = *event_control_.record; ring.read != ring.write;
       ring.read = (ring.read + 1) % kGpuEventRingEntries)
    events.push_back(*event_records_[ring.read].record);
  for (u32 context = 0; context < kGpuContexts; ++context) collect_log(context);
}

void GpuDriver::collect_log(u32 context) {
  const u32 first = context * kGpuLogRingEntries;
  for (GpuRing& ring = *log_controls_[context].record; ring.read != ring.write;
       ring.read = (ring.read + 1) % kGpuLogRingEntries) {
    const u32 text = log_entries_[first + ring.read]->text;
    log.emplace_back(reinterpret_cast<const char*>(log_texts_[first + text]->text));
  }
}

}  // namespace host
