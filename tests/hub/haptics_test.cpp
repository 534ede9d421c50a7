// needs: images/hubfw
// What the wearer feels of the waveforms that the host loads.
#include "host/hub/haptics.h"

#include <gtest/gtest.h>

#include "common/reader.h"
#include "host/hub/machine.h"
#include "hub/haptics/protocol.h"

namespace {
using Taps = std::vector<soc::HapticMotor::Tap>;

struct Haptics : testing::Test {
  struct Booted : host::HubMachine {
    Booted() {
      session.boot();
      driver.start();
    }
  };
  Haptics() {
    EXPECT_EQ(haptics.load_waveform(0, host::tap_waveform(150, 2)), IoStatus::ok);
    EXPECT_EQ(haptics.load_waveform(1, host::tap_waveform(150, 15)), IoStatus::ok);
  }
  u32 state() { return Reader(audio.property('aohp', 200).data).read<u32>(); }

  Booted machine;
  host::HubAudio audio{machine.driver};
  host::HubHaptics haptics{machine.driver};
  Taps& taps = machine.board.motor.taps;
};

TEST_F(Haptics, ATapIsFeltOnce) {
  EXPECT_EQ(haptics.tap(0), IoStatus::not_ready);
  ASSERT_EQ(haptics.power('pwrd'), IoStatus::ok);
  const soc::Time asked = machine.chip.now();
  ASSERT_EQ(haptics.tap(0, 0.5), IoStatus::ok);
  machine.session.run_for(soc::kSecond);
  ASSERT_EQ(taps.size(), 1u);
  EXPECT_LT(taps[0].start - asked, 2 * soc::kMillisecond);
  EXPECT_NEAR(static_cast<double>(taps[0].end - taps[0].start) / soc::kMillisecond, 13.3, 1);
  EXPECT_NEAR(taps[0].strength, 0.45, 0.05);
  EXPECT_EQ(state(), 'pwrd');
}

// It does not fit into the FIFO at once.
TEST_F(Haptics, ALongOneIsFeltWithoutAGap) {
  ASSERT_EQ(haptics.power('pwrd'), IoStatus::ok);
  ASSERT_EQ(haptics.tap(1), IoStatus::ok);
  machine.session.run_for(soc::kSecond);
  ASSERT_EQ(taps.size(), 1u);
  EXPECT_NEAR(static_cast<double>(taps[0].end - taps[0].start) / soc::kMillisecond, 99, 0.5);
}

TEST_F(Haptics, EndsWhenItsPowerIsTaken) {
  ASSERT_EQ(haptics.power('pwrd'), IoStatus::ok);
  ASSERT_EQ(haptics.tap(1), IoStatus::ok);
  machine.session.run_for(20 * soc::kMillisecond);
  ASSERT_EQ(haptics.power('idle'), IoStatus::ok);
  const soc::Time now = machine.chip.now();
  machine.session.run_for(soc::kSecond);
  ASSERT_EQ(taps.size(), 1u);
  EXPECT_LE(taps[0].end, now);
  ASSERT_EQ(haptics.power('pwrd'), IoStatus::ok);
  ASSERT_EQ(haptics.tap(0), IoStatus::ok);
  machine.session.run_for(soc::kSecond);
  EXPECT_EQ(taps.size(), 2u);
}

TEST_F(Haptics, ARefusedOneLeavesTheNextPossible) {
  ASSERT_EQ(haptics.power('pwrd'), IoStatus::ok);
  EXPECT_EQ(haptics.tap(20), IoStatus::bad_argument);
  ClientPlayHapticRequest too_many{.chain = 'aohp', .count = 3};
  EXPECT_EQ(haptics.play(too_many), IoStatus::bad_argument);
  EXPECT_EQ(state(), 'pwrd');
  ASSERT_EQ(haptics.tap(0), IoStatus::ok);
  EXPECT_EQ(haptics.tap(0), IoStatus::not_ready) << "one after the other";
  machine.session.run_for(soc::kSecond);
  EXPECT_EQ(taps.size(), 1u);
}

// The manager powers the amplifiers itself, and a little longer than they are needed.
TEST_F(Haptics, TheManagerTapsAndLetsGo) {
  host::HubService& manager = machine.driver.service("bev-haptics-manager");
  const PlayAssetRequest request{.client = kHapticsHost, .gains = {1 << 16, 0}, .assets = {0, kNoAsset}};
  for (u64 i = 1; i <= 3; ++i) {
    ASSERT_EQ(manager.command(kPlayAsset, bytes_of(request)).status, IoStatus::ok);
    EXPECT_EQ(manager.command(kPlayAsset, bytes_of(request)).status, IoStatus::busy);
    machine.session.run_for(30 * soc::kMillisecond);
    EXPECT_EQ(taps.size(), i);
    EXPECT_EQ(state(), 'pwrd');
  }
  machine.session.run_for(40 * soc::kMillisecond);
  EXPECT_EQ(state(), 'idle');
  EXPECT_EQ(taps.size(), 3u);
}
}  // namespace
