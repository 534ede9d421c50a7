// needs: images/dispfw
// The host must receive exactly one report about each frame, in every situation. The test reads and writes the records
// byte by byte, to check their layout.
#include <gtest/gtest.h>

#include <cstring>

#include "host/display/machine.h"

namespace {
template <std::size_t size>
using Bytes = std::array<u8, size>;
constexpr Call<'D589', void(Bytes<1692>)> kSwapDone;
constexpr Call<'D590', Bytes<1024>(Bytes<5896>)> kSwapsDone;
constexpr Call<'D592', void(Bytes<4>)> kSwapDropped;
constexpr u32 kStaysOn = 128;    // runtime property that selects always-on mode
constexpr u32 kNormalMode = 78;  // runtime property: the display's controller shows the frames

u32 word(std::span<const u8> record, std::size_t offset) {
  u32 value;
  std::memcpy(&value, &record[offset], sizeof value);
  return value;
}

struct FrameReports : testing::Test {
  enum Fate { kGivenUp, kShown, kDropped };

  void boot(std::string_view arguments = "") {
    machine.session.image.patches().set('bArg', arguments);
    machine.boot();
    machine.session.run_until([&] { return machine.panel.is_on(); });
    driver.registry.set_frame_timing();
    driver.connect();
    driver.link.answer(kSwapDone,
                       [this](const auto& record) { record_report(word(record, 0), Fate(record[4])); });
    driver.link.answer(kSwapDropped,
                       [this](const auto& record) { record_report(word(record, 0), kDropped); });
    driver.link.answer(kSwapsDone, [this](const auto& record) {
      const u32 count = word(record, 1024);
      for (u32 i = 0; i < count; ++i) record_report(word(record, 4 * i), kShown);
      batches.push_back(count);
      return Bytes<1024>{};
    });
  }
  void record_report(u32 swap, Fate fate) { EXPECT_TRUE(fates.try_emplace(swap, fate).second) << swap; }

  // Submits a swap that fills the panel with a colour and is due in `delay` milliseconds.
  u32 show(u32 colour, s64 delay, bool is_droppable = false) {
    const u32 id = driver.start_swap();
    const u64 time = machine.chip.ticks() + static_cast<u64>(delay * 24'000);
    constexpr u32 kHasColour = 0x8000'0000;
    Bytes<792> swap{};
    std::memcpy(&swap[0x000], &time, 8);
    std::memcpy(&swap[0x050], &id, 4);
    std::memcpy(&swap[0x104], &kHasColour, 4);
    std::memcpy(&swap[0x10C], &colour, 4);
    swap[0x2E1] = is_droppable;
    EXPECT_EQ(driver.link.call(host_calls::swap_submit_pyx, reinterpret_cast<const GXVSwap*>(swap.data()),
                               nullptr, nullptr, nullptr, nullptr, {}, false, 0.0, 0, Out<bool>{nullptr}),
              CallStatus());
    return id;
  }
  void stay_on(bool on) { EXPECT_EQ(driver.link.call(host_calls::set_boolean, kStaysOn, on), CallStatus()); }
  void sleep() {
    driver.link.call(host_calls::quiesce, false);
    set_host_power_state(KSQ_POWER_SLEEP);
  }
  void set_host_power_state(u32 state) {
    machine.session.management.set_host_power_state(state);
    EXPECT_TRUE(
        machine.session.run_until([&] { return machine.session.management.host_power_state() == state; }));
  }
  u64 screen_seconds() {
    Bytes<32> record{};
    EXPECT_EQ(driver.get_record(41, record), CallStatus());
    return word(record, 24);
  }

  host::DisplayMachine machine;
  host::DisplayDriver& driver = machine.driver;
  std::map<u32, Fate> fates;
  std::vector<u32> batches;
};

TEST_F(FrameReports, ContainTheTimeAtWhichTheFrameStarted) {
  constexpr std::size_t kShownTime = 23 + 0x10;
  boot();
  machine.session.run_for(soc::kSecond);  // the clock of the display's controller starts later than the chip
  driver.link.call(host_calls::enable_counters, std::array<u32, 11>{1});
  u64 end = 0;
  machine.pipe.on_picture = [&](const soc::Picture&) { end = machine.chip.ticks(); };
  u32 shown = 0;
  driver.link.answer(kSwapDone, [&](const auto& record) { shown = word(record, kShownTime); });
  for (const bool is_normal : {false, true}) {
    EXPECT_EQ(driver.link.call(host_calls::set_boolean, kNormalMode, is_normal), CallStatus());
    shown = 0;
    show(is_normal, 0);
    ASSERT_TRUE(machine.session.run_until([&] { return shown != 0; }));
    EXPECT_NEAR(static_cast<u32>(end) - shown, 15 * 24'000, 100) << is_normal;  // the frame takes 15 ms
  }
}

TEST_F(FrameReports, AreSentWhenTheHostWakesUp) {
  boot();
  stay_on(true);
  constexpr u32 kFrames = 258;
  for (u32 i = 1; i <= kFrames; ++i) show(i, 100 + 40 * i);
  sleep();
  machine.session.run_for(11 * soc::kSecond);
  EXPECT_EQ(machine.pipe.picture.at(0, 0), kFrames);
  EXPECT_TRUE(fates.empty());
  set_host_power_state(KSQ_POWER_ON);
  EXPECT_TRUE(machine.session.run_until([&] { return fates.size() == kFrames; }));
  EXPECT_EQ(batches, (std::vector<u32>{256, 2}));
}

TEST_F(FrameReports, AreNotLostIfAWokenHostEndsAlwaysOnMode) {
  boot();
  stay_on(true);
  for (u32 i = 1; i <= 3; ++i) show(i, 500 * i);
  sleep();
  machine.session.run_for(2 * soc::kSecond);
  set_host_power_state(KSQ_POWER_ON);
  stay_on(false);
  EXPECT_TRUE(machine.session.run_until([&] { return fates.size() == 3; }));
  const u32 next = show(4, 0);
  EXPECT_TRUE(machine.session.run_until([&] { return fates.contains(next); }));
}

TEST_F(FrameReports, TellAWokenHostThatAFrameWasLost) {
  boot();
  EXPECT_EQ(driver.link.call(host_calls::set_boolean, kNormalMode, true), CallStatus());
  stay_on(true);
  show(1, 0);
  machine.session.run_for(soc::kSecond / 5);  // the firmware applies the new settings with a frame of its own
  machine.pipe.controller.drops_next_frame = true;
  const u32 lost = show(2, 0), next = show(3, 1000);
  sleep();
  machine.session.run_for(2 * soc::kSecond);
  set_host_power_state(KSQ_POWER_ON);
  EXPECT_TRUE(machine.session.run_until([&] { return fates.contains(next); }));
  EXPECT_EQ(fates[lost], kDropped);
  EXPECT_EQ(fates[next], kShown);
}

struct LateFrames : FrameReports, testing::WithParamInterface<bool> {};
TEST_P(LateFrames, AreDroppedOnlyIfABootArgumentAllowsIt) {
  const bool drops = GetParam();
  boot(drops ? "gxv_drop_obsolete_swap=1" : "");
  const u32 first = show(1, 0);
  EXPECT_TRUE(machine.session.run_until([&] { return fates.contains(first); }));
  show(5, 0);  // the following swaps wait until this one was shown for a whole frame
  const u32 late = show(2, -50, true), needed = show(3, -40), due = show(4, 0, true);
  EXPECT_TRUE(machine.session.run_until([&] { return fates.size() == 5; }));
  EXPECT_EQ(fates[late], drops ? kDropped : kShown);
  EXPECT_EQ(fates[needed], kShown);
  EXPECT_EQ(fates[due], kShown);
}
INSTANTIATE_TEST_SUITE_P(, LateFrames, testing::Bool());

using ScheduledFrames = FrameReports;  // with the same display
TEST_F(ScheduledFrames, ChangedDisplaySettingsDoNotWaitForTheNextFrame) {
  constexpr u32 kSetting = 63;
  constexpr u64 kRegister = 0x46140;
  boot();
  stay_on(true);
  show(1, 0);
  const u32 later = show(2, 60'000);
  machine.session.run_for(soc::kSecond);
  EXPECT_EQ(driver.link.call(host_calls::set_uint32, kSetting, 1), CallStatus());
  machine.session.run_for(soc::kSecond / 10);
  EXPECT_EQ(machine.pipe.get(kRegister), 1u);
  EXPECT_EQ(machine.pipe.picture.at(0, 0), 1u);
  EXPECT_FALSE(fates.contains(later));
}

TEST_F(FrameReports, CountThePanelsOperatingTimeWhileTheHostSleeps) {
  boot();
  stay_on(true);
  const u64 before = screen_seconds();
  for (u32 i = 1; i <= 2; ++i) show(i, 30'000 * i);
  sleep();
  machine.session.run_for(61 * soc::kSecond);
  set_host_power_state(KSQ_POWER_ON);
  EXPECT_TRUE(machine.session.run_until([&] { return fates.size() == 2; }));
  EXPECT_NEAR(static_cast<double>(screen_seconds() - before), 61, 1);
}

TEST_F(FrameReports, IncludeTheBrightnessOfPicturesShownWhileTheHostSleeps) {
  boot();
  stay_on(true);
  const auto report = [&](const char* id) {
    EXPECT_TRUE(machine.session.refresh_reports());
    return machine.session.io_reports.channel(id).value().elements.at(0).value;
  };
  const u64 before = report("GEXPOAPC");
  for (u32 i = 1; i <= 3; ++i) show(i % 2 ? 0xFF'FFFF : 0x80'0000, 1000 * i);
  sleep();
  machine.session.run_for(5 * soc::kSecond);
  set_host_power_state(KSQ_POWER_ON);
  EXPECT_TRUE(machine.session.run_until([&] { return fates.size() == 3; }));
  const u32 last = show(0, 0);
  EXPECT_TRUE(machine.session.run_until([&] { return fates.contains(last); }));
  machine.session.run_for(soc::kSecond / 10);
  EXPECT_EQ(report("GEXPOAPC") - before, 4u);
}
}  // namespace
