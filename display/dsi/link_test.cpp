#include "display/dsi/link.h"

#include <gtest/gtest.h>

#include "display/native/panel_link.h"
#include "kernel/native/stopped.h"
#include "kernel/threads/wait.h"

namespace {
struct PanelLinkTest : testing::Test, NativePanelLink {
  PanelLinkTest() {
    power_on_panel();
    panel.set(soc::MipiPanel::clock, true);
    panel.set(soc::MipiPanel::reset, false);
    chip.run_for(10 * soc::kMillisecond);
  }
  void bring_up_link() {
    EXPECT_EQ(link.enableInterface(true), IoStatus::ok);
    EXPECT_EQ(link.enableHighSpeedMode(true), IoStatus::ok);
  }
};

TEST_F(PanelLinkTest, StartsAndStops) {
  EXPECT_EQ(link.enableInterface(true), IoStatus::ok);
  EXPECT_TRUE(is_powered && model.is_up());
  EXPECT_FALSE(model.has_continuous_clock());
  EXPECT_EQ(model.lane_rate(), 906e6);
  for (const PhySetting& setting : kPanelPhySettings) EXPECT_EQ(model.phy[setting.address], setting.value);
  EXPECT_EQ(link.enableHighSpeedMode(true), IoStatus::ok);
  EXPECT_TRUE(model.has_continuous_clock());
  EXPECT_THROW(ignore(link.enableInterface(true)), Stopped);
  EXPECT_EQ(link.enableInterface(false), IoStatus::ok);
  EXPECT_FALSE(is_powered || model.is_up());
  EXPECT_THROW(ignore(link.enableInterface(false)), Stopped);
}

TEST_F(PanelLinkTest, WritesItsRegistersInTheRequiredOrder) {
  constexpr u64 kInterruptMask = 0xC4, kControl = 0xB4, kData = 0xB8;
  model.host.logs = true;
  EXPECT_EQ(link.enableInterface(true), IoStatus::ok);
  EXPECT_EQ(model.host.writes.front().offset, kInterruptMask);  // masked before the link starts
  ASSERT_LT(writes_before_routing, model.host.writes.size());   // unmasked only after they were routed
  EXPECT_EQ(model.host.writes[writes_before_routing].offset, kInterruptMask);
  std::vector<std::pair<u64, u64>> pins;
  for (const auto& [offset, width, value] : model.host.writes)
    if (offset == kControl || offset == kData) pins.emplace_back(offset, value);
  // A reset of the lanes, then their first setting: register 0x1AD is set to 1.
  const std::vector<std::pair<u64, u64>> expected = {
      {kControl, 0},    {kControl, 0}, {kControl, 1},    {kControl, 0}, {kControl, 0},    {kData, 0},
      {kData, 0x10000}, {kControl, 2}, {kData, 0x10000}, {kControl, 0}, {kData, 0},       {kData, 1},
      {kControl, 2},    {kControl, 0}, {kData, 0x10001}, {kControl, 2}, {kData, 0x100AD}, {kControl, 0},
      {kData, 0xAD},    {kData, 1},    {kControl, 2}};
  pins.resize(expected.size());
  EXPECT_EQ(pins, expected);
}

TEST_F(PanelLinkTest, UsesAnotherTimingInLowPowerMode) {
  constexpr u32 kColumns = 0x3C;
  for (const bool is_low_power : {true, false}) {
    EXPECT_EQ(link.enableLPM(is_low_power), IoStatus::ok);
    EXPECT_EQ(link.enableInterface(true), IoStatus::ok);
    EXPECT_EQ(model.host.get(kColumns), is_low_power ? kLargePanelTiming.columns : kSmallPanelTiming.columns);
    EXPECT_THROW(ignore(link.enableLPM(!is_low_power)), Stopped);
    EXPECT_EQ(link.enableInterface(false), IoStatus::ok);
  }
}

TEST_F(PanelLinkTest, StopsTheImageIfTheClockFails) {
  model.locks = false;
  EXPECT_THROW(ignore(link.enableInterface(true)), Stopped);
}

TEST_F(PanelLinkTest, TransfersPacketsWithAndWithoutTheRegisterQueue) {
  EXPECT_EQ(link.sendShortCommand(0x05, 0x11, 0), IoStatus::not_running);
  u8 answer[2] = {0xB1};
  EXPECT_EQ(link.receiveShortCommand(0x14, answer), IoStatus::not_running);
  bring_up_link();
  for (const bool uses_queue : {false, true}) {
    SCOPED_TRACE(uses_queue);
    if (uses_queue) {
      EXPECT_EQ(link.enableSWMPR(true), IoStatus::ok);
    }
    panel.packets.clear();
    std::vector<u8> data;
    for (u8 length = 0; length <= 9; ++length) {
      EXPECT_EQ(link.sendLongCommand(0x29, data), IoStatus::ok);
      EXPECT_EQ(link.sendShortCommand(0x15, 0x53, length), IoStatus::ok);
      chip.run_for(soc::kMillisecond);
      ASSERT_EQ(panel.packets.size(), 2u * length + 2);
      EXPECT_EQ(panel.packets[2 * length].bytes, data);
      EXPECT_EQ(panel.packets[2 * length + 1].bytes, (std::vector<u8>{0x53, length}));
      data.push_back(static_cast<u8>(0x10 + length));
    }
  }
  EXPECT_EQ(link.enableSWMPR(false), IoStatus::ok);
  EXPECT_THROW(ignore(link.enableSWMPR(false)), Stopped);
}

// The register queue of the link loses its settings when the link is switched off.
TEST_F(PanelLinkTest, UsesTheRegisterQueueAgainAfterARestart) {
  bring_up_link();
  EXPECT_EQ(link.enableSWMPR(true), IoStatus::ok);
  EXPECT_EQ(link.enableInterface(false), IoStatus::ok);
  bring_up_link();
  EXPECT_TRUE(model.has_continuous_clock());
  EXPECT_EQ(link.sendShortCommand(0x15, 0x53, 0x20), IoStatus::ok);
  EXPECT_EQ(link.enableSWMPR(false), IoStatus::ok);
}

// If only the image restarts while it waits for the queue, the queue reports to the new run that it is done.
TEST_F(PanelLinkTest, UsesTheRegisterQueueAfterAnEventOfThePreviousRun) {
  constexpr u64 kEnable = 0x10, kCommit = 0x18, kEventMask = 0x48;
  for (const u64 offset : {kEnable, kEventMask, kCommit}) model.queue.write(offset, 4, 1);
  bring_up_link();
  sleep_for(1000);
  EXPECT_EQ(link.enableSWMPR(true), IoStatus::ok);
  EXPECT_EQ(link.sendShortCommand(0x15, 0x53, 0x20), IoStatus::ok);
}

TEST_F(PanelLinkTest, SendsQueuedPacketsBeforeItStops) {
  bring_up_link();
  EXPECT_EQ(link.enableSWMPR(true), IoStatus::ok);
  model.replay_delay = 20 * soc::kMillisecond;
  IoStatus status = IoStatus::error;
  native_start_thread(16, [&] { status = link.sendShortCommand(0x15, 0x53, 0x20); });
  sleep_for(1000);
  EXPECT_EQ(link.enableInterface(false), IoStatus::ok);
  EXPECT_EQ(status, IoStatus::ok);
}

TEST_F(PanelLinkTest, ReadsShortAndLongAnswers) {
  bring_up_link();
  // Enables the register queue, which the link must not use while it reads an answer.
  EXPECT_EQ(link.enableSWMPR(true), IoStatus::ok);
  u8 pair[2] = {0xB1};
  EXPECT_EQ(link.sendShortCommand(0x37, 15, 0), IoStatus::ok);
  EXPECT_EQ(link.receiveShortCommand(0x14, pair), IoStatus::ok);
  EXPECT_EQ(pair[1], 0x97);
  const struct {
    std::size_t room, length;
    // The answer has 15 bytes. It arrives in four words, so a larger buffer receives 16 bytes.
  } cases[] = {{0, 0}, {1, 1}, {6, 6}, {15, 15}, {16, 16}, {30, 16}};
  for (const auto& [room, expected] : cases) {
    std::vector<u8> buffer(room + 2, 0xEE);
    buffer[0] = 0xB1;
    std::size_t length = room;
    EXPECT_EQ(link.receiveLongCommand(0x14, buffer.data(), &length), IoStatus::ok);
    EXPECT_EQ(length, expected) << room;
    EXPECT_EQ(buffer[room], room ? 0xEE : 0xB1);
    if (room >= 6) {
      EXPECT_EQ(buffer[5], 0x43);
    }
  }
  EXPECT_EQ(link.enableSWMPR(false), IoStatus::ok);
}

TEST_F(PanelLinkTest, ReportsWhyAnAnswerIsMissing) {
  bring_up_link();
  u8 buffer[2] = {0xB1};
  model.errors = 1 << 5;
  EXPECT_EQ(link.receiveShortCommand(0x14, buffer), IoStatus::device_error);
  buffer[0] = 0xB1;
  panel.is_silent = true;
  EXPECT_EQ(link.receiveShortCommand(0x14, buffer), IoStatus::timed_out);
  panel.is_silent = false;
  EXPECT_EQ(link.receiveShortCommand(0x14, buffer), IoStatus::ok);
}

// An answer that is late or damaged must not be returned for a later request.
TEST_F(PanelLinkTest, NeverReturnsAnAnswerToAnEarlierRequest) {
  bring_up_link();
  EXPECT_EQ(link.sendShortCommand(0x37, 4, 0), IoStatus::ok);
  const auto ask = [&](u8 address, std::vector<u8>& answer) {
    answer = {address, 0, 0, 0};
    std::size_t length = answer.size();
    return link.receiveLongCommand(0x14, answer.data(), &length);
  };
  std::vector<u8> answer;
  model.errors = 1 << 5;
  EXPECT_EQ(ask(0xE0, answer), IoStatus::device_error);
  EXPECT_EQ(ask(0xB1, answer), IoStatus::ok);
  EXPECT_EQ(answer, (std::vector<u8>{1, 0x97, 0, 0}));
  panel.answer_delay = 200 * soc::kMillisecond;
  EXPECT_EQ(ask(0xE0, answer), IoStatus::timed_out);
  chip.run_for(soc::kSecond);
  panel.answer_delay = 5 * soc::kMicrosecond;
  EXPECT_EQ(ask(0xB1, answer), IoStatus::ok);
  EXPECT_EQ(answer, (std::vector<u8>{1, 0x97, 0, 0}));
}

TEST_F(PanelLinkTest, ShortReadsTimeOutLaterThanLongReads) {
  bring_up_link();
  EXPECT_EQ(link.sendShortCommand(0x37, 4, 0), IoStatus::ok);
  panel.answer_delay = 200 * soc::kMillisecond;
  u8 buffer[4] = {0xB1};
  EXPECT_EQ(link.receiveShortCommand(0x14, buffer), IoStatus::ok);
  EXPECT_EQ(buffer[1], 0x97);
  std::size_t length = sizeof buffer;
  buffer[0] = 0xB1;
  EXPECT_EQ(link.receiveLongCommand(0x14, buffer, &length), IoStatus::timed_out);
}

TEST_F(PanelLinkTest, CanChangeItsClockWhileItIsActive) {
  native_register_accesses = 0;
  EXPECT_EQ(link.pulseClockLane(), IoStatus::error);
  EXPECT_EQ(native_register_accesses, 0u);  // the registers have no power yet
  bring_up_link();
  EXPECT_EQ(link.setPLLFreq(2, 451, 0), IoStatus::not_ready);
  link.allow_clock_changes(true);
  EXPECT_EQ(link.setPLLFreq(2, 451, 0), IoStatus::ok);
  EXPECT_EQ(model.lane_rate(), 902e6);
  EXPECT_EQ(link.enableHighSpeedMode(false), IoStatus::ok);
  EXPECT_EQ(link.setPLLFreq(4, 756, 0), IoStatus::offline);
  EXPECT_EQ(link.pulseClockLane(), IoStatus::error);
  EXPECT_EQ(link.enableHighSpeedMode(true), IoStatus::ok);
  EXPECT_EQ(link.pulseClockLane(), IoStatus::ok);
}
}  // namespace
