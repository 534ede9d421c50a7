#include <gtest/gtest.h>

#include "kernel/devices/KSQ_device_methods.h"
#include "kernel/drivers/scm/two_wire_interface.h"
#include "kernel/native/chip.h"
#include "kernel/native/registers.h"
#include "soc/chip_with_registers.h"
#include "soc/command_bus.h"
#include "soc/sequencer.h"

namespace {
constexpr u64 kWindow = 0x1000'0000, kBusWindow = 0x2000'0000;
constexpr soc::Sequencer::InterruptLines kLines{0x1'0019, 0x1'001B, 0x1'001D};
constexpr u32 kBusLine = 0x1'0020;

struct Counter : soc::ChipWithRegisters {
  Counter() : ChipWithRegisters({}) {}
  u32 read_register(u32 number) override { return 0x10 * number + ++reads; }
  void write_register(u32, u32) override {}
  u32 reads = 0;
};

// Two channels on a common bus, each for its own chip.
struct RecoveryTest : testing::Test {
  static constexpr u32 kChannels = 2;
  struct Client {
    soc::TwoWireChip* chip;
    u32 program[4], ring[4] = {};
    int done = 0, aborted = 0;
  };

  RecoveryTest() {
    model.connect(bus_model);
    ignore(_ksq_dev_control(&bus, KSQ_DEV_INIT));
    EXPECT_EQ(_ksq_dev_control(&scm, KSQ_DEV_INIT), KSQ_ST_OK);
    for (u32 channel = 0; channel < kChannels; ++channel) {
      wires.connect(0x48 + channel, chips[channel]);
      prepare(channel);
    }
  }
  ~RecoveryTest() {
    for (u32 i = 0; i < scm.channels; ++i) free(scm.table[i]);
    free(scm.table);
  }

  void prepare(u32 channel) {
    Client& client = clients[channel];
    const scm_channel_config config{};
    ASSERT_EQ(_ksq_scm_configure_channel(&scm, channel, &config), KSQ_ST_OK);
    ASSERT_EQ(_ksq_dev_attach_buffer(&scm, channel, client.program, 4), KSQ_ST_OK);
    ASSERT_EQ(_ksq_scm_set_result_ring(&scm, channel, client.ring, 4, 2, 2, 0), KSQ_ST_OK);
    const auto attach = [&](u32 event, int& counter) {
      const scm_handler count = [](Sequencer*, u32, void* calls) { ++*static_cast<int*>(calls); };
      ASSERT_EQ(_ksq_scm_attach_handler(&scm, channel, event, 0, count, &counter), KSQ_ST_OK);
    };
    attach(KSQ_SCM_DONE, client.done);
    attach(KSQ_SCM_ABORT, client.aborted);
    ASSERT_EQ(_ksq_scm_enable_channel(&scm, channel, true), KSQ_ST_OK);
  }
  void run(std::initializer_list<u32> channels) {
    for (const u32 channel : channels) ASSERT_EQ(_ksq_scm_run(&scm, channel), KSQ_ST_OK);
    board.run_for(60 * soc::kMillisecond);
  }
  u32 entries(u32 channel) {
    u32 count = 99;
    EXPECT_EQ(_ksq_scm_result_count(&scm, channel, &count), KSQ_ST_OK);
    return count;
  }

  NativeChip board;
  Counter chips[kChannels];
  soc::TwoWireBus wires;
  soc::CommandBus bus_model{board, wires, kBusLine};
  soc::Sequencer model{board, kLines};
  NativeRegisterWindow window{kWindow, soc::Sequencer::kRegisterWindowSize, model},
      bus_window{kBusWindow, soc::CommandBus::kRegisterWindowSize, bus_model};
  TwoWireInterface bus{{kBusWindow, soc::CommandBus::kRegisterWindowSize}, kBusLine};
  Sequencer scm{{kWindow, soc::Sequencer::kRegisterWindowSize},
                {.parent = &bus,
                 .mode = Sequencer::kNotifiesParent,
                 .done_line = kLines.done,
                 .threshold_line = kLines.threshold,
                 .error_line = kLines.error}};
  Client clients[kChannels] = {{&chips[0], {0x190, 7, 0x191, 0x602}}, {&chips[1], {0x192, 7, 0x193, 0x602}}};
};

TEST_F(RecoveryTest, AbortsOnlyTheChannelWhoseChipDoesNotAnswer) {
  run({0, 1});
  EXPECT_EQ(entries(0), 1u);
  EXPECT_EQ(entries(1), 1u);
  EXPECT_EQ(clients[1].ring[0], 0x71u);
  chips[0].answers = false;
  run({0, 1});
  EXPECT_EQ(clients[0].aborted, 1);
  EXPECT_EQ(clients[0].done, 1);
  EXPECT_EQ(clients[1].aborted, 0);
  EXPECT_EQ(entries(1), 2u) << "the next one had its turn";
  chips[0].answers = true;
  ASSERT_EQ(_ksq_scm_enable_channel(&scm, 0, true), KSQ_ST_OK);
  run({0});
  EXPECT_EQ(entries(0), 2u);
}

TEST_F(RecoveryTest, AbortsAChannelWhoseChipBlocksTheBus) {
  chips[1].clock_stretch = soc::kSecond;
  run({1});
  EXPECT_EQ(clients[1].aborted, 1);
  EXPECT_EQ(entries(1), 0u);
  run({0});
  EXPECT_EQ(entries(0), 1u);
}

TEST_F(RecoveryTest, HaltsAllRunningChannelsIfOneDoesNotStop) {
  run({0, 1});
  model.blocks_link_on_failure = true;
  chips[0].answers = false;
  static u32 kind;
  scm.on_error = [](Sequencer*, u32, void*, u32 error, KSQ_status, u64) { return kind = error; };
  run({0, 1});
  EXPECT_EQ(kind, KSQ_SCM_CHANNEL_STALLED);
  for (u32 channel = 0; channel < kChannels; ++channel) {
    EXPECT_EQ(clients[channel].aborted, 1);
    EXPECT_EQ(entries(channel), 1u) << "what had arrived is kept";
    ignore(_ksq_scm_result_consume(&scm, channel, 1));
    EXPECT_EQ(entries(channel), 0u);
  }
  chips[0].answers = true;
  for (u32 channel = 0; channel < kChannels; ++channel) prepare(channel);
  run({0, 1});
  EXPECT_EQ(entries(0), 1u);
  EXPECT_EQ(entries(1), 1u);
}

TEST_F(RecoveryTest, DiscardsCommandsOfAPreviousRunOfTheImage) {
  constexpr u64 kCommand = 0, kFillLevels = 8, kControl = 0x1C;
  bus_model.set(kControl, 0);
  bus_model.write(kCommand, sizeof(u32), 0x190);
  ASSERT_EQ(_ksq_dev_control(&bus, KSQ_DEV_INIT), KSQ_ST_OK);
  EXPECT_EQ(bus_model.read(kFillLevels, sizeof(u32)), 0u);
}
}  // namespace
