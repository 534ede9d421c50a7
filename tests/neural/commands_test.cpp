// needs: images/neuralfw
// What the host asks before it has anything to run.
#include <gtest/gtest.h>

#include "host/neural/machine.h"

namespace {
struct NeuralCommands : testing::Test {
  NeuralCommands() {
    machine.session.boot();
    machine.session.run_for(soc::kMillisecond);  // until it has told what it has to tell
  }
  host::NeuralMachine machine;
  host::NeuralHost& host = machine.host;
};

TEST_F(NeuralCommands, VersionIsChecked) {
  const auto answer = host.ask(CVRB_CMD_PROGRAM_INTERFACE_VERSION_CHECK, InterfaceVersion{3, 5, 0, 0x10});
  EXPECT_EQ(answer.acknowledgement, kDone);
  EXPECT_EQ(answer.record.major, 3u);
  EXPECT_EQ(answer.record.flags, 0x11u);
  const auto refused = host.ask(CVRB_CMD_PROGRAM_INTERFACE_VERSION_CHECK, InterfaceVersion{2, 0, 0, 0});
  EXPECT_EQ(refused.acknowledgement, kFailed);
  EXPECT_EQ(refused.record.flags, 0u);
}

TEST_F(NeuralCommands, StatesAllowWhatTheyShould) {
  EXPECT_EQ(host.ask(CVRB_CMD_RESET).acknowledgement, kDone);
  EXPECT_EQ(host.ask(CVRB_CMD_START).acknowledgement, kDone);
  EXPECT_EQ(host.ask(CVRB_CMD_RESET).acknowledgement, kRefused);
  EXPECT_EQ(host.ask(CVRB_CMD_START).acknowledgement, kDone);
  EXPECT_EQ(host.ask(CVRB_CMD_STOP).acknowledgement, kDone);
  EXPECT_EQ(host.ask(CVRB_CMD_RESET).acknowledgement, kRefused);
}

TEST_F(NeuralCommands, TextsTellOfCommandsWhileTheHostWantsThem) {
  machine.session.run_for(soc::kMillisecond);
  const std::string before = host.texts;
  EXPECT_EQ(host.ask(CVRB_CMD_CONFIG_GET, Configuration{}).record.timestamp_frequency, 24'000'000u);
  EXPECT_EQ(host.ask(CVRB_CMD_PRINT_ENABLE, PrintEnable{1}).record.on, 0u);
  host.ask(CVRB_CMD_CONFIG_GET, Configuration{});
  EXPECT_EQ(host.ask(CVRB_CMD_PRINT_ENABLE, PrintEnable{0}).record.on, 1u);
  machine.session.run_for(soc::kMillisecond);
  EXPECT_EQ(host.texts, before +
                            "[QTX]  CMD = 0x04 [CVRB_CMD_PRINT_ENABLE] ack 0\n"
                            "[QTX] CMD = 0x03 [CVRB_CMD_CONFIG_GET]\n"
                            "[QTX]  CMD = 0x03 [CVRB_CMD_CONFIG_GET] ack 0\n"
                            "[QTX] CMD = 0x04 [CVRB_CMD_PRINT_ENABLE]\n");
}

// The places that a host could name by mistake: the firmware answers, but neither reads nor writes there.
TEST_F(NeuralCommands, NoMemoryButTheHostsOwnIsTouched) {
  const u64 table = machine.platform.scratch(kScratchChannels), page = table / 0x4000 * 0x4000;
  ASSERT_FALSE(host.loans.empty());
  const host::Buffer good = machine.session.memory.allocate(0x8000);
  const u64 lent = host.loans.begin()->first;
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
  EXPECT_EQ(host.ask(CVRB_CMD_PROGRAM_INTERFACE_VERSION_CHECK, InterfaceVersion{3, 0, 0, 0}).acknowledgement,
            kDone);
}

TEST_F(NeuralCommands, TooShortCommandsAreNotDone) {
  const host::Buffer buffer = machine.session.memory.allocate(64);
  const auto try_sizes = [&](u16 id, u64 length, u64 room) {
    buffer.at<CommandHeader>() = {0, id, 0xFFFF};
    host.exchange({buffer.address, length, room});
    return buffer.at<CommandHeader>().acknowledgement;
  };
  EXPECT_EQ(try_sizes(CVRB_CMD_CONFIG_GET, 16, 64), kDone);
  EXPECT_EQ(try_sizes(CVRB_CMD_CONFIG_GET, 16, 15), kFailed);
  EXPECT_EQ(try_sizes(CVRB_CMD_CONFIG_GET, 17, 64), kFailed);
  EXPECT_EQ(try_sizes(CVRB_CMD_RESOURCE_INFO_GET, 28, 28), kDone);
  EXPECT_EQ(try_sizes(CVRB_CMD_RESOURCE_INFO_GET, 28, 27), kFailed);
  EXPECT_EQ(try_sizes(0x5, 8, 8), kDone);  // known, but nothing to do
}
}  // namespace
