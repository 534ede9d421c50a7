#include "host/gpu/driver.h"

#include <bit>
#include <stdexcept>

#include "common/reader.h"
#include "gpu/protocol/init_data.h"
#include "host/text.h"

namespace host {
namespace {
// Describes a record that begins with its kind.
template <typename Record>
std::string describe_record(const Record& record) {
  const auto bytes = std::as_bytes(std::span(&record, 1));
  return print("kind %u:", Reader(bytes).read<u32>()) + hex_bytes(bytes.subspan(sizeof(u32)));
}
}  // namespace

GpuDriver::GpuDriver(Session& session, SharedMemoryPool& pool, GpuSharedTable& table, GpuStateArea& state)
    : pool(pool),
      addresses(session.memory),
      vertex(pool.add<GpuVertexMasterState>()),
      pixel(pool.add<GpuPixelMasterState>()),
      compute(pool.add<GpuComputeMasterState>()),
      power(pool.add<GpuPowerRecord>()),
      recovery(pool.add<GpuRecoveryRecord>()),
      usage(pool.add<GpuUsage>()),
      page_tables(pool.add<u64>(kGpuTranslationContextCount)),
      selector_words(pool.add<u32>(kGpuTranslationContextCount)),
      session_(session),
      state_(state),
      event_ring_(add_ring<GpuEventRecord>(kGpuEventRingEntryCount)),
      message_ring_(add_ring<GpuMessage>(kGpuMessageRingEntryCount)),
      statistics_ring_(add_ring<GpuStatisticRecord>(kGpuStatisticsRingEntryCount)),
      log_controls_(pool.add<GpuRing>(kGpuLogSourceCount)),
      log_entries_(pool.add<GpuLogEntry>(kGpuLogSourceCount * kGpuLogRingEntryCount)),
      log_texts_(pool.add<GpuLogText>(kGpuLogSourceCount * kGpuLogRingEntryCount)) {
  for (GpuRingLocation<GpuWorkEntry>& ring : table.work_rings) {
    work_rings_.push_back(add_ring<GpuWorkEntry>(kGpuWorkRingEntryCount));
    ring = {work_rings_.back().control, work_rings_.back().records};
  }
  table.events = {event_ring_.control, event_ring_.records};
  table.messages = {message_ring_.control, message_ring_.records};
  table.statistics = {statistics_ring_.control, statistics_ring_.records};
  table.log_controls = log_controls_;
  table.log_entries = log_entries_;
  table.log_texts = log_texts_;
  table.vertex = vertex;
  table.pixel = pixel;
  table.compute = compute;
  table.power = power;
  table.recovery = recovery;
  table.usage = usage;
  table.selector_words = pool.add<u32>(kGpuTranslationContextCount);
  state.selector_words = selector_words;
  state.page_tables = page_tables;
  *page_tables.record = addresses.root_table();
  state.reset_work = 1;
  session.mailbox[kGpuMessageEndpointId].on_message([this](u64) { read_new_reports(); });
}

GpuQueue& GpuDriver::add_queue(GpuDataMaster data_master, u32 level) {
  return queues_.emplace_back(*this, static_cast<u32>(queues_.size()), data_master, level);
}

GpuQueue& GpuDriver::add_queue_on_same_channel(const GpuQueue& queue) {
  return queues_.emplace_back(*this, queue.channel, queue.data_master, queue.level);
}

GpuBuffer& GpuDriver::add_buffer(u32 blocks) {
  return buffers_.emplace_back(pool, addresses, static_cast<u32>(buffers_.size()), blocks);
}

GpuVertexResults GpuDriver::add_geometry(GpuBuffer& buffer) {
  const GpuVertexResults geometry{&buffer, pool.add<GpuGeometryState>()};
  geometry.state->use = buffer.use;
  return geometry;
}

void GpuDriver::discard_work() {
  for (const auto& ring : work_rings_) ring.control->read = ring.control->write;
  for (GpuQueue& queue : queues_) queue.discard_work();
  for (GpuBuffer& buffer : buffers_) buffer.discard_work();
}

void GpuDriver::append_entry(u32 number, const GpuWorkEntry& entry) {
  const auto& [control, entries, size] = work_rings_[number];
  const u32 next = (control->write + 1) % size;
  if (!session_.run_until([&] { return next != control->read; }))
    throw std::runtime_error("the firmware does not read ring " + std::to_string(number) +
                             " for work, which is full");
  *entries[control->write % size].record = entry;
  control->write = next;
  if (!session_.on_statement) return;
  const bool is_work = number != kGpuDeviceControlRingIndex;
  session_.on_statement(
      {session_.chip.core.now(), true, is_work ? "work" : "command",
       is_work ? print("channel %u, write index %u", entry.channel, entry.write) : describe_record(entry)});
}

void GpuDriver::send_doorbell(u32 data_master, u32 level) {
  GpuDoorbell bell;
  bell.type = GpuDoorbell::kWork;
  bell.data_master = data_master;
  bell.level = level;
  session_.mailbox[kGpuDoorbellEndpointId].send(bell.word);
}

void GpuDriver::push(const GpuWorkEntry& entry, u32 level) {
  append_entry(gpu_work_ring(level, entry.data_master), entry);
  send_doorbell(entry.data_master, level);
}

void GpuDriver::apply_settings() {
  state_.settings = settings;
  control(GpuDeviceControl::kSettingsChanged);
}

void GpuDriver::read_new_reports() {
  read_reports(event_ring_, events);
  const u64 known = messages.size();
  read_reports(message_ring_, messages);
  for (u64 i = known; i < messages.size(); ++i)
    if (messages[i].words[0] == GpuRecoveryReport::kKind)
      on_recovery(std::bit_cast<GpuRecoveryReport>(messages[i]));
  read_reports(statistics_ring_, statistics);
  for (u32 context = 0; context < kGpuLogSourceCount; ++context) read_log(context);
}

// The firmware stores the time of events, since the host may read them much later.
TranscriptEntry GpuDriver::describe(const GpuEventRecord& event) const {
  constexpr u32 kCode = 0xFF'FFFF, kTicksPerMicrosecond = 24;
  const auto& [a, b, c, d] = event.arguments;
  return {event.time * soc::kMicrosecond / kTicksPerMicrosecond, false, "event",
          print("%#05x  %#lx %#lx %#lx %#lx", event.code_and_context & kCode, a, b, c, d)};
}
TranscriptEntry GpuDriver::describe(const GpuMessage& message) const {
  return {session_.chip.core.now(), false, "message", describe_record(message)};
}
TranscriptEntry GpuDriver::describe(const GpuStatisticRecord& statistic) const {
  return {session_.chip.core.now(), false, "statistic", describe_record(statistic)};
}

void GpuDriver::read_log(u32 context) {
  const u32 first = context * kGpuLogRingEntryCount;
  for (GpuRing& ring = *log_controls_[context].record;
       ring.read % kGpuLogRingEntryCount != ring.write % kGpuLogRingEntryCount;
       ring.read = (ring.read + 1) % kGpuLogRingEntryCount) {
    const u32 text = log_entries_[first + ring.read % kGpuLogRingEntryCount]->text % kGpuLogRingEntryCount;
    log.emplace_back(reinterpret_cast<const char*>(log_texts_[first + text]->text));
    if (session_.on_statement) session_.on_statement({session_.chip.core.now(), false, "log", log.back()});
  }
}

}  // namespace host
