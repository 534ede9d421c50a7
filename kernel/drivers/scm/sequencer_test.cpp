#include "kernel/drivers/scm/sequencer.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "kernel/devices/KSQ_device_methods.h"
#include "kernel/devices/interrupt_lines.h"
#include "kernel/devices/method_run.h"
#include "kernel/drivers/scm/program.h"
#include "kernel/native/chip.h"
#include "kernel/native/registers.h"
#include "kernel/native/stopped.h"
#include "soc/chip_with_registers.h"
#include "soc/sequencer.h"

namespace {
constexpr u64 kWindow = 0x1000'0000, kSerialWindow = 0x2000'0000;
constexpr soc::Sequencer::InterruptLines kLines{0x1'0019, 0x1'001B, 0x1'001D};
constexpr u32 kChannel = 3;
constexpr soc::Time kWord = 4 * soc::kMicrosecond;  // duration of 32 bits at 8 MHz

// Answers each word with its complement.
struct Echo : soc::SpiChip {
  void select() override { ++selections; }
  u32 exchange(u32 word, u32 bits) override { return heard.push_back(word), ~word & (~0u >> (32 - bits)); }
  u32 selections = 0;
  std::vector<u32> heard;
};

struct SequencerTest : testing::Test {
  SequencerTest() {
    model.connect(link);
    EXPECT_EQ(_ksq_dev_control(&serial, KSQ_DEV_INIT), KSQ_ST_OK);
    scm_serial_defaults(&config.serial);
    scm_trigger_defaults(&config.trigger[0]);
  }
  ~SequencerTest() {
    for (u32 i = 0; scm.table && i < scm.channels; ++i) free(scm.table[i]);
    free(scm.table);
  }
  void start() { ASSERT_EQ(_ksq_dev_control(&scm, KSQ_DEV_INIT), KSQ_ST_OK); }
  // Sets up a program of two words and a ring for the answers.
  void prepare(u32 capacity = 12) {
    start();
    ASSERT_EQ(_ksq_scm_configure_channel(&scm, kChannel, &config), KSQ_ST_OK);
    ASSERT_EQ(_ksq_dev_attach_buffer(&scm, kChannel, program, 2), KSQ_ST_OK);
    ASSERT_EQ(_ksq_scm_set_result_ring(&scm, kChannel, ring, capacity, 2, 1, 0), KSQ_ST_OK);
    attach(KSQ_SCM_DONE);
    ASSERT_EQ(_ksq_scm_enable_channel(&scm, kChannel, true), KSQ_ST_OK);
  }
  void attach(KSQ_scm_event event, u32 threshold = 0) {
    const scm_handler count = [](Sequencer*, u32 channel, void* test) {
      EXPECT_EQ(channel, kChannel);
      ++static_cast<SequencerTest*>(test)->calls;
    };
    ASSERT_EQ(_ksq_scm_attach_handler(&scm, kChannel, event, threshold, count, this), KSQ_ST_OK);
  }
  u32 entries() {
    u32 count = 99;
    EXPECT_EQ(_ksq_scm_result_count(&scm, kChannel, &count), KSQ_ST_OK);
    return count;
  }
  void run() {
    ASSERT_EQ(_ksq_scm_run(&scm, kChannel), KSQ_ST_OK);
    board.run_for(2 * kWord);
  }
  std::vector<u32> next_result() {
    const auto entry = scm_next_result(&scm, kChannel);
    const std::vector<u32> copy(entry.begin(), entry.end());
    EXPECT_EQ(_ksq_scm_result_consume(&scm, kChannel, 1), KSQ_ST_OK);
    return copy;
  }

  NativeChip board;
  Echo chip;
  soc::SpiLink link{chip};
  soc::RegisterStorage serial_model;
  soc::Sequencer model{board, kLines, &serial_model};
  NativeRegisterWindow window{kWindow, soc::Sequencer::kRegisterWindowSize, model},
      serial_window{kSerialWindow, 0x100, serial_model};
  SerialInterface serial{{kSerialWindow, 0x100}};
  Sequencer scm{{kWindow, soc::Sequencer::kRegisterWindowSize},
                {.parent = &serial,
                 .done_line = kLines.done,
                 .threshold_line = kLines.threshold,
                 .error_line = kLines.error,
                 .configuration = 0x0124'9F00}};
  scm_channel_config config{};
  u32 program[8] = {1, 2, 3, 4, 5, 6, 7, 8}, ring[12] = {};
  int calls = 0;
};

TEST_F(SequencerTest, CompletionHandlerIsCalledOnlyOnceUntilArmedAgain) {
  prepare();
  EXPECT_EQ(model.get(0xC), 0x0124'9F00u);
  ASSERT_EQ(_ksq_scm_run(&scm, kChannel), KSQ_ST_OK);
  board.run_for(kWord);
  EXPECT_EQ(entries(), 0u);
  EXPECT_EQ(calls, 0);
  board.run_for(kWord);
  EXPECT_EQ(calls, 1);
  EXPECT_EQ(entries(), 1u);
  EXPECT_EQ(next_result(), (std::vector<u32>{~1u, ~2u}));
  run();
  EXPECT_EQ(calls, 1) << "it was not armed again";
  EXPECT_EQ(_ksq_scm_arm_interrupt(&scm, kChannel, KSQ_SCM_DONE), KSQ_ST_OK);
  run();
  EXPECT_EQ(calls, 2);
  EXPECT_EQ(chip.selections, 3u);
}

TEST_F(SequencerTest, DiscardsResultsThatDoNotFitIntoTheRing) {
  config.timestamps = true;
  for (const u32 room : {1u, 3u}) {
    prepare(4 * room);
    for (u32 round = 0; round < 3; ++round) {
      EXPECT_EQ(entries(), 0u);
      for (u32 i = 0; i < room + 2; ++i) {
        program[0] = 10 * round + i;
        run();
        EXPECT_EQ(entries(), std::min(i + 1, room));
      }
      u32 last = 0;
      for (u32 i = 0; i < room; ++i) {
        const auto entry = next_result();
        EXPECT_GT(entry[1], last) << "the time";
        last = entry[1];
        EXPECT_EQ(entry[2], ~(10 * round + i));
      }
    }
  }
  EXPECT_EQ(model.statistics[kChannel].lost_results, 12u);
  run();
  u32 before = 0;
  EXPECT_EQ(_ksq_scm_result_restart(&scm, kChannel, &before), KSQ_ST_OK);
  EXPECT_EQ(before, 1u);
  EXPECT_EQ(entries(), 0u);
}

TEST_F(SequencerTest, ExternalTriggerIsIgnoredWhileARunIsActive) {
  prepare();
  constexpr u32 kLine = 1;  // the external line that scm_trigger_defaults() selects
  const auto pulse = [&] { model.set_trigger(kLine, true), model.set_trigger(kLine, false); };
  pulse();
  board.run_for(soc::kMillisecond);
  EXPECT_EQ(model.statistics[kChannel].runs, 0u);
  ASSERT_EQ(_ksq_scm_set_trigger_mode(&scm, kChannel, true, false), KSQ_ST_OK);
  pulse();
  board.run_for(50 * soc::kMicrosecond);
  EXPECT_EQ(calls, 0) << "the first of its times has just passed";
  pulse();
  board.run_for(2 * kWord);
  EXPECT_EQ(calls, 1);
  EXPECT_EQ(model.statistics[kChannel].lost_triggers, 1u);
  EXPECT_EQ(entries(), 1u);
}

TEST_F(SequencerTest, CallsTheHandlerAtTheConfiguredNumberOfResults) {
  prepare();
  attach(KSQ_SCM_THRESHOLD, 3);
  ASSERT_EQ(_ksq_scm_disarm_interrupts(&scm, kChannel), KSQ_ST_OK);
  ASSERT_EQ(_ksq_scm_arm_interrupt(&scm, kChannel, KSQ_SCM_THRESHOLD), KSQ_ST_OK);
  ASSERT_EQ(_ksq_scm_set_aux_word(&scm, kChannel, true, 24 * 1000 - 1), KSQ_ST_OK);
  board.run_for(2500 * soc::kMicrosecond);
  EXPECT_EQ(calls, 0);
  board.run_for(1000 * soc::kMicrosecond);
  EXPECT_EQ(calls, 1);
  EXPECT_EQ(entries(), 3u);
  EXPECT_EQ(_ksq_scm_arm_interrupt(&scm, kChannel, KSQ_SCM_THRESHOLD), KSQ_ST_OK);
  board.run_for(0);
  EXPECT_EQ(calls, 2) << "they still wait";
  ASSERT_EQ(_ksq_scm_set_aux_word(&scm, kChannel, false, 0), KSQ_ST_OK);
  board.run_for(10 * soc::kMillisecond);
  EXPECT_EQ(entries(), 3u);
  EXPECT_EQ(_ksq_scm_set_aux_word(&scm, kChannel, true, 1 << 30), KSQ_ST_INVALID);
  EXPECT_EQ(_ksq_scm_set_threshold(&scm, kChannel, 256), KSQ_ST_INVALID);
}

TEST_F(SequencerTest, ContinuesTheProgramWhereThePreviousRunEnded) {
  prepare();
  ASSERT_EQ(_ksq_scm_program_buffer(&scm, kChannel, program, 2, true), KSQ_ST_OK);
  for (int i = 0; i < 3; ++i) run();
  EXPECT_EQ(chip.heard, (std::vector<u32>{1, 2, 3, 4, 5, 6}));
}

TEST_F(SequencerTest, ConvertsProgramsStoredAsBytesOrHalfwordsToWords) {
  config.timestamps = true;
  prepare();
  for (const u32 results : {3, 2}) {
    const u8 items[] = {7, 8, 9};
    ASSERT_EQ(_ksq_scm_load_sequence(&scm, kChannel, items, results, 8, results, true), KSQ_ST_OK);
    run();
    board.run_for(kWord);
    EXPECT_EQ(next_result().size(), results + 2);
  }
  EXPECT_EQ(chip.heard, (std::vector<u32>{7, 8, 9, 7, 8}));
  ASSERT_EQ(_ksq_dev_attach_buffer(&scm, kChannel, program, 2, KSQ_SCM_FIXED), KSQ_ST_OK);
  const u16 longer[] = {1, 2, 3};
  EXPECT_EQ(_ksq_scm_load_sequence(&scm, kChannel, longer, 3, 16, 0, false), KSQ_ST_TOO_SMALL);
  EXPECT_EQ(_ksq_scm_load_sequence(&scm, kChannel, longer + 1, 1, 16, 0, false), KSQ_ST_OK);
  run();
  EXPECT_EQ(chip.heard.back(), 2u);
  EXPECT_EQ(_ksq_scm_load_sequence(&scm, kChannel, longer, 2, 16, 0, false), KSQ_ST_OK)
      << "there was room for two";
}

TEST_F(SequencerTest, RefusesInvalidSettings) {
  scm.on_demand_power = true;
  start();
  EXPECT_EQ(_ksq_scm_configure_channel(&scm, 13, &config), KSQ_ST_INVALID);
  const auto refuses = [&](auto spoil) {
    scm_channel_config bad = config;
    spoil(bad);
    return _ksq_scm_configure_channel(&scm, kChannel, &bad) == KSQ_ST_INVALID;
  };
  EXPECT_TRUE(refuses([](auto& bad) { bad.triggers = 3; }));
  EXPECT_TRUE(refuses([](auto& bad) { bad.trigger[0].line = 14; }));
  EXPECT_TRUE(refuses([](auto& bad) { bad.parameter = 65536; }));
  EXPECT_EQ(scm.users, 0u);
  EXPECT_TRUE(
      refuses([](auto& bad) { bad.link_enable = 1, bad.link_channel = kChannel, bad.link_count = 4096; }));
  EXPECT_TRUE(refuses([](auto& bad) { bad.serial.word_width = 24; }));
  config.timestamps = true;
  ASSERT_EQ(_ksq_scm_configure_channel(&scm, kChannel, &config), KSQ_ST_OK);
  EXPECT_EQ(_ksq_scm_set_result_ring(&scm, kChannel, ring, 5, 4, 1, 0), KSQ_ST_TOO_SMALL);
}

TEST_F(SequencerTest, IsPoweredWhileAChannelIsInUse) {
  scm.on_demand_power = true;
  start();
  const auto is_on = [&] { return model.get(0) & 1; };
  EXPECT_FALSE(is_on());
  EXPECT_EQ(_ksq_scm_configure_channel(&scm, 1, &config), KSQ_ST_OK);
  EXPECT_EQ(_ksq_scm_configure_channel(&scm, 2, &config), KSQ_ST_OK);
  EXPECT_TRUE(is_on());
  EXPECT_EQ(_ksq_dev_control(&scm, KSQ_DEV_IDLE), KSQ_ST_NOT_READY);
  EXPECT_EQ(_ksq_scm_configure_channel(&scm, 4, &config), KSQ_ST_NOT_READY);
  EXPECT_EQ(_ksq_scm_configure_channel(&scm, 2, &config), KSQ_ST_OK) << "it is in use";
  for (const u32 channel : {1, 1, 2}) {
    EXPECT_TRUE(is_on());
    EXPECT_EQ(_ksq_scm_release_channel(&scm, channel), KSQ_ST_OK);
  }
  EXPECT_FALSE(is_on());
  EXPECT_EQ(_ksq_dev_control(&scm, KSQ_DEV_WAKE), KSQ_ST_OK);
  EXPECT_EQ(_ksq_scm_configure_channel(&scm, 4, &config), KSQ_ST_OK);
}

TEST_F(SequencerTest, RestartingTheSequencerDisablesAllChannels) {
  prepare();
  ASSERT_EQ(_ksq_scm_set_aux_word(&scm, kChannel, true, 24 * 100), KSQ_ST_OK);
  board.run_for(soc::kMillisecond);
  EXPECT_GT(chip.selections, 8u);
  chip.selections = 0;
  Sequencer of_next_start = scm;
  of_next_start.table = nullptr;
  ASSERT_EQ(_ksq_dev_control(&of_next_start, KSQ_DEV_INIT), KSQ_ST_OK);
  board.run_for(soc::kMillisecond);
  EXPECT_LE(chip.selections, 1u) << "the last one may have begun";
  EXPECT_EQ(_ksq_dev_control(&of_next_start, KSQ_DEV_IDLE), KSQ_ST_OK) << "no channel is in use yet";
  free(of_next_start.table);
}

TEST_F(SequencerTest, ReportsRunsThatTakeTooLong) {
  prepare();
  config.serial.frequency = 4000;  // 8 ms per word
  ASSERT_EQ(_ksq_scm_configure_channel(&scm, kChannel, &config), KSQ_ST_OK);
  ASSERT_EQ(_ksq_scm_enable_channel(&scm, kChannel, true), KSQ_ST_OK);
  struct {
    u32 channel, kind;
    KSQ_status status;
  } error{};
  scm.error_context = &error;
  scm.on_error = [](Sequencer*, u32 channel, void* context, u32 kind, KSQ_status status, u64) {
    *static_cast<decltype(error)*>(context) = {channel, kind, status};
    return 1u;
  };
  ASSERT_EQ(_ksq_scm_run(&scm, kChannel), KSQ_ST_OK);
  board.run_for(20 * soc::kMillisecond);
  EXPECT_EQ(error.channel, kChannel);
  EXPECT_EQ(error.kind, KSQ_SCM_ERROR);
  EXPECT_EQ(error.status, KSQ_ST_TIMED_OUT);

  scm.on_error = nullptr;
  ignore(_ksq_dev_control(&scm, KSQ_SCM_ENABLE, 1));
  ignore(KSQ_interrupt_enable(scm.error_line));
  ASSERT_EQ(_ksq_scm_run(&scm, kChannel), KSQ_ST_OK);
  try {
    board.run_for(20 * soc::kMillisecond);
    ADD_FAILURE();
  } catch (const Stopped& stop) {
    EXPECT_STREQ(stop.what(), "SCMErr:0x20,3");
  }
}

TEST_F(SequencerTest, StopsTheImageIfAChannelCannotBeDisabled) {
  prepare();
  config.serial.frequency = 1000;
  serial_model.set(0x3C, 0);  // disables the time limit of the link
  ASSERT_EQ(_ksq_scm_configure_channel(&scm, kChannel, &config), KSQ_ST_OK);
  ASSERT_EQ(_ksq_scm_enable_channel(&scm, kChannel, true), KSQ_ST_OK);
  ASSERT_EQ(_ksq_scm_run(&scm, kChannel), KSQ_ST_OK);
  EXPECT_EQ(_ksq_scm_run(&scm, kChannel), KSQ_ST_TIMED_OUT);
  EXPECT_THROW(ignore(_ksq_scm_enable_channel(&scm, kChannel, false)), Stopped);
}
}  // namespace
