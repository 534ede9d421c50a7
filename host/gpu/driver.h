// The host's driver of the GPU firmware: submits work through queues in shared memory, and collects the firmware's
// events, messages and logs.
//
//   auto& compute = machine.driver.add_queue(kCompute);
//   const GpuStamp first = compute.submit({.duration = 50 * soc::kMicrosecond});
//   compute.submit({.duration = soc::kMillisecond, .after = {first}});
//   machine.wait_for(first);
//
// Work that hangs or causes a fault reaches its stamp, too. The firmware then sends a GpuRecoveryReport, which is
// stored in `messages`.
#pragma once
#include <cstring>
#include <deque>

#include "gpu/protocol/events.h"
#include "gpu/protocol/shared_table.h"
#include "host/gpu/queue.h"

namespace host {

class GpuDriver {
 public:
  GpuDriver(Session& session, SharedMemoryPool& pool, GpuSharedTable& table, GpuStateArea& state);

  GpuQueue& add_queue(GpuDataMaster data_master, u32 level = 0);
  GpuQueue& add_queue_on_same_channel(
      const GpuQueue& queue);  // adds a queue that takes over the channel of `queue`

  // add_buffer() adds memory for the results of vertex work. add_geometry() adds the record of one such result.
  GpuBuffer& add_buffer(u32 blocks);
  GpuVertexResults add_geometry(GpuBuffer& buffer);

  void discard_work();  // discards all work; call it while the firmware is halted for a recovery
  void push(const GpuWorkEntry& entry, u32 level);  // pushes any entry, even an invalid one

  // Sends a command to the firmware itself: a record from gpu/protocol/device_control.h, or a GpuDeviceControl value if
  // the command has no parameters.
  template <typename Command>
  void control(const Command& command) {
    GpuWorkEntry entry{};
    static_assert(sizeof command <= sizeof entry);
    std::memcpy(&entry, &command, sizeof command);
    append_entry(kGpuDeviceControlRingIndex, entry);
    send_doorbell(kVertex, kGpuPriorityLevelCount);
  }
  GpuSettings settings{};
  void apply_settings();

  SharedRecord<GpuRing> control_ring() const { return work_rings_[kGpuDeviceControlRingIndex].control; }

  // Reads everything that the firmware has written; called automatically when the firmware rings the host's doorbell.
  void read_new_reports();
  std::vector<GpuEventRecord> events;
  std::vector<std::string> log;
  std::vector<GpuMessage> messages;
  std::vector<GpuStatisticRecord> statistics;
  // Has to answer the recovery (GpuRecoveryHandler::schedule_answer), for which the firmware waits. Set by GpuMachine.
  std::function<void(const GpuRecoveryReport&)> on_recovery = [](const GpuRecoveryReport&) {};

  SharedMemoryPool& pool;
  GpuAddressSpace addresses;  // for translation context 0
  const SharedRecord<GpuVertexMasterState> vertex;
  const SharedRecord<GpuPixelMasterState> pixel;
  const SharedRecord<GpuComputeMasterState> compute;
  const SharedRecord<GpuPowerRecord> power;
  const SharedRecord<GpuRecoveryRecord> recovery;
  const SharedRecord<GpuUsage> usage;
  // One page table and one selector word for each translation context. A changed selector word shows the firmware that
  // the table has changed.
  const SharedRecord<u64> page_tables;
  const SharedRecord<u32> selector_words;

 private:
  template <typename Record>
  struct Ring {
    SharedRecord<GpuRing> control;
    SharedRecord<Record> records;
    u32 size;
  };
  template <typename Record>
  Ring<Record> add_ring(u32 size) {
    return {pool.add<GpuRing>(), pool.add<Record>(size), size};
  }
  template <typename Record>
  void read_reports(const Ring<Record>& ring, std::vector<Record>& to) const {
    for (GpuRing& control = *ring.control.record; control.read % ring.size != control.write % ring.size;
         control.read = (control.read + 1) % ring.size) {
      to.push_back(*ring.records[control.read % ring.size].record);
      if (session_.on_statement) session_.on_statement(describe(to.back()));
    }
  }
  void read_log(u32 context);
  // Describe records for the transcript.
  TranscriptEntry describe(const GpuEventRecord& event) const;
  TranscriptEntry describe(const GpuMessage& message) const;
  TranscriptEntry describe(const GpuStatisticRecord& statistic) const;
  void append_entry(u32 ring, const GpuWorkEntry& entry);
  void send_doorbell(u32 data_master, u32 level);

  Session& session_;
  GpuStateArea& state_;
  std::vector<Ring<GpuWorkEntry>> work_rings_;
  Ring<GpuEventRecord> event_ring_;
  Ring<GpuMessage> message_ring_;
  Ring<GpuStatisticRecord> statistics_ring_;
  SharedRecord<GpuRing> log_controls_;
  SharedRecord<GpuLogEntry> log_entries_;
  SharedRecord<GpuLogText> log_texts_;
  std::deque<GpuQueue> queues_;
  std::deque<GpuBuffer> buffers_;
};

}  // namespace host
