// needs: images/neuralfw
// Commands that need no loaded program.
#include <gtest/gtest.h>

#include <functional>

#include "host/neural/machine.h"
#include "host/text.h"

namespace {
struct NeuralCommands : testing::Test {
  NeuralCommands() {
    machine.session.boot();
    machine.session.run_for(soc::kMillisecond);  // until the start-up messages have been sent
  }
  host::NeuralMachine machine;
  host::NeuralHost& host = machine.host;
};

TEST_F(NeuralCommands, VersionCheckRejectsUnsupportedInterfaceVersions) {
  const auto answer =
      host.send_command(CVRB_CMD_PROGRAM_INTERFACE_VERSION_CHECK, InterfaceVersion{3, 5, 0, 0x10});
  EXPECT_EQ(answer.acknowledgement, kDone);
  EXPECT_EQ(answer.record.major, 3u);
  EXPECT_EQ(answer.record.flags, 0x11u);
  const auto refused =
      host.send_command(CVRB_CMD_PROGRAM_INTERFACE_VERSION_CHECK, InterfaceVersion{2, 0, 0, 0});
  EXPECT_EQ(refused.acknowledgement, kFailed);
  EXPECT_EQ(refused.record.flags, 0u);
}

TEST_F(NeuralCommands, AreAcceptedOnlyInTheRightState) {
  EXPECT_EQ(host.send_command(CVRB_CMD_RESET).acknowledgement, kDone);
  EXPECT_EQ(host.send_command(CVRB_CMD_START).acknowledgement, kDone);
  EXPECT_EQ(host.send_command(CVRB_CMD_RESET).acknowledgement, kRefused);
  EXPECT_EQ(host.send_command(CVRB_CMD_START).acknowledgement, kDone);
  EXPECT_EQ(host.send_command(CVRB_CMD_STOP).acknowledgement, kDone);
  EXPECT_EQ(host.send_command(CVRB_CMD_RESET).acknowledgement, kRefused);
}

TEST_F(NeuralCommands, AreLoggedWhileTheHostRequestsIt) {
  const auto log_of = [&](const auto& request) {
    host.texts.clear();
    request();
    machine.session.run_for(soc::kMillisecond);
    return std::exchange(host.texts, {});
  };
  const auto request_configuration = [&] {
    EXPECT_EQ(host.send_command(CVRB_CMD_CONFIG_GET, Configuration{}).record.timestamp_frequency,
              24'000'000u);
  };
  EXPECT_EQ(log_of(request_configuration), "");
  EXPECT_EQ(
      log_of([&] { EXPECT_EQ(host.send_command(CVRB_CMD_PRINT_ENABLE, PrintSetting{7}).record.on, 0u); }),
      "[QTX] CMD = 0x04 [CVRB_CMD_PRINT_ENABLE] 7\n[QTX]  CMD = 0x04 [CVRB_CMD_PRINT_ENABLE] ack 0\n");
  EXPECT_EQ(log_of(request_configuration),
            "[QTX] CMD = 0x03 [CVRB_CMD_CONFIG_GET]\n[QTX]  CMD = 0x03 [CVRB_CMD_CONFIG_GET] ack 0\n");
  EXPECT_NE(log_of([&] { host.send_command(0x1234); }).find("[QTX]  CMD = 0x1234 [UNKNOWN ID] ack 0\n"),
            std::string::npos);
  EXPECT_EQ(log_of([&] { host.send_command(CVRB_CMD_FW_RUN_MODE, RunMode{9}); }),
            "[QTX]  CMD = 0x0a [CVRB_CMD_FW_RUN_MODE] : MODE = 0x9\n"
            "[QTX]  CMD = 0x0a [CVRB_CMD_FW_RUN_MODE] ack 0\n");
  const std::string start = log_of([&] { host.send_command(CVRB_CMD_START); });
  EXPECT_TRUE(
      start.starts_with("[QTX] CMD = 0000 [CVRB_CMD_START]\n[QTX]  CMD = 0000 [CVRB_CMD_START] ack 0\n"
                        "  Profiling: start #0 "))
      << start;
  EXPECT_NE(start.find(": START PROCESSED @ "), std::string::npos) << start;
  EXPECT_EQ(
      log_of([&] { EXPECT_EQ(host.send_command(CVRB_CMD_PRINT_ENABLE, PrintSetting{0}).record.on, 1u); }),
      "");
}

// The firmware has memory for 768 texts. While the host does not read them, further ones are lost.
TEST_F(NeuralCommands, DoNotOverwriteLogTextsThatTheHostHasNotRead) {
  host.send_command(CVRB_CMD_PRINT_ENABLE, PrintSetting{1});
  machine.session.run_for(soc::kMillisecond);
  host.texts.clear();
  const auto read = std::exchange(machine.platform.on_doorbells, nullptr);
  for (u16 i = 0; i < 500; ++i) host.send_command(CVRB_CMD_FW_RUN_MODE, RunMode{i});  // each logs two texts
  machine.platform.on_doorbells = read;
  host.send_command(CVRB_CMD_FW_RUN_MODE, RunMode{0});
  machine.session.run_for(soc::kMillisecond);
  std::size_t at = 0;
  for (u32 i = 0; i < 384; ++i) {
    const std::string mode = host::print("MODE = 0x%x\n", i);
    at = host.texts.find(mode, at);
    ASSERT_NE(at, std::string::npos) << "missing: " << mode;
  }
}

// The columns of the table: the command, its length, the room for the reply, the acknowledgement, and the length of the
// reply.
TEST_F(NeuralCommands, HaveTheExpectedReplies) {
  constexpr u64 kRoom = 200;
  const struct {
    u16 id;
    u64 length, room;
    Acknowledgement acknowledgement;
    u64 reply;
  } commands[] = {
      {CVRB_CMD_RESET, 8, kRoom, kDone, kRoom},
      {CVRB_CMD_RESET, 12, kRoom, kFailed, kRoom},
      {CVRB_CMD_CONFIG_GET, 16, kRoom, kDone, 16},
      {CVRB_CMD_BUILDINFO, 8, kRoom, kDone, 168},
      {CVRB_CMD_BUILDINFO, 8, 167, kFailed, 167},
      {CVRB_CMD_TIMEPROFILE_START, 8, kRoom, kDone, kRoom},
      {CVRB_CMD_TIMEPROFILE_STOP, 8, kRoom, kDone, kRoom},
      {CVRB_CMD_TIMEPROFILE_SHOW, 9, kRoom, kFailed, kRoom},
      {CVRB_CMD_REG_FILE_LOAD, 8, kRoom, kDone, kRoom},
      {CVRB_CMD_SET_VRB_PMU_BASE, 8, kRoom, kFailed, kRoom},
      {CVRB_CMD_RPC_ENABLE, 12, kRoom, kDone, kRoom},
      {CVRB_CMD_PLATFORM_INFO, 48, 48, kDone, 48},
      {CVRB_CMD_PLATFORM_INFO, 48, 47, kFailed, 47},
      {CVRB_CMD_PING, 8, kRoom, kDone, kRoom},
      {CVRB_CMD_POWER_DEVICE_ON, 12, kRoom, kDone, 12},
      {CVRB_CMD_POWER_DEVICE_OFF, 12, kRoom, kDone, 12},
      {CVRB_CMD_IPC_ENDPOINT_SET, 8, kRoom, kFailed, kRoom},
      {CVRB_CMD_IPC_ENDPOINT_UNSET, 8, kRoom, kFailed, kRoom},
      {CVRB_CMD_CH_DATA_FILE_LOAD, 8, kRoom, kDone, kRoom},
      {CVRB_CMD_CH_PROPERTY_READ, 20, kRoom, kDone, kRoom},
      {CVRB_CMD_TRACE_ENABLE, 12, kRoom, kDone, 12},
      {CVRB_CMD_RESOURCE_INFO_GET, 8, kRoom, kDone, kRoom},
      {CVRB_CMD_STATS_BUFFER_SIZE_GET, 40, 40, kFailed, 40},
      {CVRB_CMD_DSID_SET, 12, 8, kDone, 8},
      {CVRB_CMD_MCACHE_SIZE_GET, 8, 12, kDone, 12},
      {CVRB_CMD_SECURE_MODE_START, 8, kRoom, kDone, kRoom},
      {CVRB_CMD_SECURE_MODE_STOP, 8, kRoom, kDone, kRoom},
      {CVRB_CMD_IPC_ENDPOINT_SET2, 48, kRoom, kFailed, kRoom},
      {CVRB_CMD_IPC_ENDPOINT_UNSET2, 48, kRoom, kFailed, kRoom},
      {CVRB_CMD_SET_DYNAMIC_POWERGATE, 9, kRoom, kDone, kRoom},
      {CVRB_CMD_LOAD_PROGRAM, 447, 448, kFailed, 448},
      {CVRB_CMD_PROCEDURE_CALL, 3167, 8, kFailed, 8},
      {CVRB_CMD_LOAD_QFPP, 56, kRoom, kFailed, kRoom},
      {CVRB_CMD_UNLOAD_QFPP, 56, kRoom, kFailed, kRoom},
      {0x1FF, 8, kRoom, kDone, kRoom},
      {0x208, 8, kRoom, kDone, kRoom},
      {0xFFFF, 8, 0, kDone, 0},
  };
  const host::Buffer buffer = machine.session.memory.allocate(4096);
  for (const auto& [id, length, room, acknowledgement, reply] : commands) {
    SCOPED_TRACE(id);
    std::ranges::fill(buffer.bytes, std::byte{});
    buffer.at<CommandHeader>() = {0x1234'5678, id, 0xFFFF};
    EXPECT_EQ(host.exchange({buffer.address, length, room}).length, reply);
    EXPECT_EQ(buffer.at<CommandHeader>().acknowledgement, acknowledgement);
    EXPECT_EQ(buffer.at<CommandHeader>().host_word, 0x1234'5678u);
  }
  const auto build = host.send_command(CVRB_CMD_BUILDINFO, BuildInformation{}).record;
  EXPECT_STREQ(build.platform, "cobrin");
  EXPECT_STRNE(build.tool_chain_version, "");
  EXPECT_EQ(host.send_command(CVRB_CMD_MCACHE_SIZE_GET, CacheSize{}).record.size, 0x30'0000u);
  EXPECT_EQ(host.send_command(CVRB_CMD_RESOURCE_INFO_GET, ProgramResourceLimits{}).record.processes, 128u);
}

TEST_F(NeuralCommands, NeedNotIncludeFieldsOfTheReply) {
  const host::Buffer buffer = machine.session.memory.allocate(64);
  buffer.at<CommandHeader>() = {0, CVRB_CMD_PROGRAM_INTERFACE_VERSION_CHECK, 0};
  auto& version = buffer.at<InterfaceVersion>(sizeof(CommandHeader));
  version.expected_major = 3;
  host.exchange({buffer.address, 12, 20});
  EXPECT_EQ(buffer.at<CommandHeader>().acknowledgement, kDone);
  EXPECT_EQ(version.major, 3u);
}

// This request has a short and a long format. The reply is as long as the request, even if the buffer has more room.
TEST_F(NeuralCommands, StatisticsReplyIsAsLongAsTheRequest) {
  constexpr u64 kShortRecord = 16, kRoom = 64;
  const host::Buffer buffer = machine.session.memory.allocate(kRoom);
  std::ranges::fill(buffer.bytes, std::byte{0xEE});
  buffer.at<CommandHeader>() = {0, CVRB_CMD_STATS_BUFFER_SIZE_GET, 0};
  host.exchange({buffer.address, kShortRecord, kRoom});
  EXPECT_EQ(buffer.at<u32>(kShortRecord - sizeof(u32)), 0u);  // size 0: the program does not exist
  EXPECT_EQ(std::ranges::count(buffer.bytes.subspan(kShortRecord, kRoom - kShortRecord), std::byte{0xEE}),
            kRoom - kShortRecord);

  // The host changes the byte behind the record all the time, also while the firmware answers.
  std::byte& next = buffer.bytes[kShortRecord];
  u8 changes = 0, lost = 0;
  next = {};
  const std::function<void()> change = [&] {
    lost += next != std::byte{changes};
    next = std::byte{++changes};
    machine.chip.schedule_after(100, change);
  };
  change();
  host.exchange({buffer.address, kShortRecord, kRoom});
  EXPECT_EQ(lost, 0);
}

TEST_F(NeuralCommands, StatisticsRequestsOfWrongLengthAreLogged) {
  const host::Buffer buffer = machine.session.memory.allocate(64);
  for (const u64 length : {8, 15, 17, 39, 41}) {
    buffer.at<CommandHeader>() = {0, CVRB_CMD_STATS_BUFFER_SIZE_GET, 0};
    host.texts.clear();
    host.exchange({buffer.address, length, 64});
    machine.session.run_for(soc::kMillisecond);
    EXPECT_EQ(buffer.at<CommandHeader>().acknowledgement, kFailed) << length;
    EXPECT_NE(
        host.texts.find("Invalid command size CVRB_CMD_STATS_BUFFER_SIZE_GET " + std::to_string(length)),
        std::string::npos)
        << host.texts;
  }
}

// The host must not reach the properties of CRPCClient (0x1601 and following). One of them makes the firmware wait for
// the host, which may itself be waiting for the answer to its command.
TEST_F(NeuralCommands, UnknownPropertiesAreOnlyLogged) {
  host.set_event_reading_suspended(true);
  for (const u32 property : {3u, 0x1601u, 0x1602u, 0x1605u, 0x1102u, 0x1302u, 0x1001u, 0x1800u}) {
    SCOPED_TRACE(property);
    host.texts.clear();
    host.send_command(CVRB_CMD_CH_PROPERTY_WRITE, PropertyRecord{0, property, 1});
    machine.session.run_for(soc::kMillisecond);
    EXPECT_NE(host.texts.find("Unknown property"), std::string::npos);
  }
}

// Addresses that a host could pass by mistake: the firmware must answer without reading or writing there.
TEST_F(NeuralCommands, AreRejectedIfTheirAddressIsInvalid) {
  const u64 table = machine.host.channel_table(), page = table / 0x4000 * 0x4000;
  ASSERT_FALSE(host.allocations.empty());
  const host::Buffer good = machine.session.memory.allocate(0x8000);
  const u64 lent = host.allocations.begin()->first;
  for (const Message& wrong : std::initializer_list<Message>{{0, 16, 16},
                                                             {0x4000, 16, 16},
                                                             {0x4F'FFF0, 32, 16},
                                                             {0x3FFF'FFF0, 16, 32},
                                                             {0x4000'0000, 16, 16},
                                                             {good.address, ~u64{0}, 16},
                                                             {good.address, 16, ~u64{0} - 0x4000},
                                                             {table, 64, 64},
                                                             {page - 16, 32, 32},
                                                             {lent, 4096, 4096},
                                                             {good.address, 0, 0},
                                                             {good.address, 7, 7}}) {
    const host::Buffer memory = machine.session.memory.at(wrong.address, 16);
    const std::vector<std::byte> before(memory.bytes.begin(), memory.bytes.end());
    EXPECT_EQ(host.exchange(wrong).length, 0u) << std::hex << wrong.address;
    EXPECT_TRUE(std::ranges::equal(before, memory.bytes)) << std::hex << wrong.address;
  }
  EXPECT_EQ(host.send_command(CVRB_CMD_PROGRAM_INTERFACE_VERSION_CHECK, InterfaceVersion{3, 0, 0, 0})
                .acknowledgement,
            kDone);
}
}  // namespace
