// needs: images/gpufw
// Start of the GPU firmware, and its use of the memory that the host provides.
#include <gtest/gtest.h>

#include <cstring>

#include "host/gpu/machine.h"

namespace {
struct GpuStart : testing::Test {
  host::GpuMachine machine;
  host::Session& session = machine.session;

  std::string reason_of_stop() {
    session.start();
    if (!session.run_until_stopped()) return "none";
    return session.crash_logs.logs.empty() ? "unknown" : session.crash_logs.logs[0].message;
  }
};

TEST_F(GpuStart, AcceptsMemoryAnywhereInItsWindows) {
  for (const bool cacheable : {false, true}) {
    host::GpuMachine machine;
    machine.next_address = kGpuMemoryWindowsStart;
    const auto memory =
        machine.allocate_shared_buffer(kGpuMemoryWindowsEnd - kGpuMemoryWindowsStart, cacheable);
    machine.init_data.at<GpuInitData>().state_area = {kGpuMemoryWindowsEnd - sizeof(GpuStateArea)};
    auto& state = memory.at<GpuStateArea>(memory.bytes.size() - sizeof(GpuStateArea));
    state = machine.state_area.at<GpuStateArea>();
    machine.session.is_up = [&] { return state.has_started == 1; };
    machine.session.boot();
  }
}

TEST_F(GpuStart, RequiresInitialisationDataAsTheFirstMessage) {
  for (const u64 type : {0x81, 0xC1, 0x80, 0x01, 0x83}) {
    SCOPED_TRACE(type);
    host::GpuMachine machine;
    machine.session.management.on_up = [&] {
      machine.session.mailbox[32].send(type << 48 | u64{0xF} << 44 | machine.init_data.address);
    };
    machine.session.start();
    const bool is_init = type == 0x81 || type == 0xC1;
    EXPECT_EQ(machine.session.run_until_stopped(soc::kMillisecond).has_value(), !is_init);
    EXPECT_EQ(machine.started(), is_init ? 1 : host::GpuMachine::kNoStatus);
    const auto& logs = machine.session.crash_logs.logs;
    EXPECT_EQ(logs.empty() ? "" : logs[0].message, is_init ? "" : "Unable to grab init data from host");
  }
}

TEST_F(GpuStart, ReportsMemoryThatItCannotMap) {
  // The second address is that of the image itself.
  for (const u64 address : {u64{0x1234'0000'4000}, u64{0x4000}}) {
    SCOPED_TRACE(address);
    host::GpuMachine machine;
    machine.next_address = address;
    const auto memory = machine.allocate_shared_buffer(2 * kGpuPageSize, true);
    char text[100];
    std::snprintf(text, sizeof text, "Unable to map VA_%lX to PA_%lX num_pages:2 $:1, status:0x8000000B",
                  address, memory.address);
    machine.session.start();
    ASSERT_TRUE(machine.session.run_until_stopped());
    EXPECT_EQ(machine.session.crash_logs.logs.at(0).message, text);
  }
}

TEST_F(GpuStart, ReportsRegistersThatItCannotMap) {
  for (const GpuRegisterWindowIndex index : {kPowerControllerWindow, kGpuWindow})
    for (const u32 size : {0u, ~0u}) {
      SCOPED_TRACE(testing::Message() << index << ", " << size);
      host::GpuMachine machine;
      machine.enable_power_control();
      GpuRegisterWindow& window = machine.configuration->windows[index];
      const u64 address = size ? +window.physical : 0;
      window = {.physical = address, .size = size, .is_written = 1};
      machine.session.start();
      ASSERT_TRUE(machine.session.run_until_stopped());
      char text[100];
      std::snprintf(text, sizeof text, "Unable to map registers at PA_%lX size:%u", address, size);
      EXPECT_EQ(machine.session.crash_logs.logs.at(0).message, text);
    }
}

TEST_F(GpuStart, IgnoresReservedRegisterWindows) {
  GpuRegisterWindow& window = machine.configuration->windows[1];
  window = {.physical = 0x123, .address = 0x456, .size = ~0u};
  session.boot();
  EXPECT_EQ(window.address, 0x456u);
}

TEST_F(GpuStart, FirstLogEntryContainsNoOldData) {
  const auto entries = machine.pool.add<GpuLogEntry>(kGpuLogSourceCount * kGpuLogRingEntryCount);
  machine.shared_table.at<GpuSharedTable>().log_entries = entries;
  const host::SharedRecord<GpuLogEntry> banner = entries[kBackgroundThread * kGpuLogRingEntryCount];
  std::memset(banner.record, 0xFF, sizeof(GpuLogEntry));
  session.boot();
  EXPECT_EQ(banner->kind, +GpuLogEntry::kKind);
  EXPECT_EQ(banner->unused, 0u);
  EXPECT_EQ(banner->text, 0u);
}

// If the host starts the firmware again, its memory still describes the work of the previous start.
TEST_F(GpuStart, IgnoresWorkThatWasRunningBeforeARestart) {
  machine.enable_power_control();
  GpuVertexMasterState& vertex = *machine.driver.vertex.record;
  vertex.instances[0] = {.state = GpuVertexInstance::kRunning, .sub_state = GpuVertexInstance::kOutOfMemory};
  vertex.partial_render = GpuPartialRenderAnswer::kRequested;
  machine.driver.pixel->instances[1].kind = GpuPixelInstance::kWithGeometry;
  machine.driver.compute->instance.state = GpuComputeInstance::kRunning;
  machine.driver.compute->progress[0].state = GpuQueueProgress::kHung;
  GpuRecoveryRecord& recovery = *machine.driver.recovery.record;
  recovery = {.state = GpuRecoveryRecord::kInProgress, .host_requested = 1};
  host::GpuQueue& queue = machine.driver.add_queue(kCompute);
  session.boot();
  EXPECT_EQ(+recovery.state, +GpuRecoveryRecord::kNone);
  EXPECT_EQ(+recovery.host_requested, 0u);
  EXPECT_TRUE(machine.wait_for(queue.submit({.duration = 5 * soc::kMillisecond})));
  EXPECT_EQ(machine.recoveries.count, 0u);
}

// Crash logs number the threads in the order of their creation, so this order must not change.
TEST_F(GpuStart, CreatesItsThreadsInAFixedOrder) {
  session.boot();
  session.mailbox[kGpuDoorbellEndpointId].send(0);
  ASSERT_TRUE(session.run_until_stopped());
  const host::CrashLog& log = session.crash_logs.logs.at(0);
  EXPECT_EQ(log.message, "Unknown msg type!");
  std::vector<std::string> names;
  for (const host::CrashLog::Thread& thread : log.threads)
    if (const std::string name = thread.name; name.starts_with("kpw_")) names.push_back(name);
  EXPECT_EQ(names, (std::vector<std::string>{"kpw_background", "kpw_recovery", "kpw_interrupt", "kpw_power",
                                             "kpw_sampler"}));
}

TEST_F(GpuStart, ReportsRecordsThatItCannotAccess) {
  machine.init_data.at<GpuInitData>().memory_list = 0x123;
  EXPECT_EQ(reason_of_stop().substr(0, 56), "Unable to register init mem desc at PA_123 size:16384, s");
}
}  // namespace
