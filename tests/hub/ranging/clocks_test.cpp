// needs: images/hubfw
// Synchronisation of the clocks of the Bluetooth controller, the radio and the hub.
#include "tests/hub/ranging/ranging.h"

namespace {
struct RangingClocksTest : RangingTest {
  RangingClocksTest() {
    run(31'000);  // these tests read the log, which the hub only sends after 30 s
    EXPECT_EQ(ranging.service().set(kLogVerbose, u16{1}), IoStatus::ok);
    EXPECT_EQ(ranging.request(1), IoStatus::ok);
    run(100);
  }
  void send_radio_time(u64 ticks) {
    const struct [[gnu::packed]] {
      u32 header = radio_message(kRadioEvent, kBluetoothTime);
      u32 unused = 0;
      u64 ticks;
    } event{.ticks = ticks};
    receive_from_radio(event);
  }
  void send_controller_time(u64 microseconds) {
    constexpr u8 kTimeSync = 1;
    const struct [[gnu::packed]] {
      u32 id = kTimeSync;
      u64 ticks;
    } message{.ticks = microseconds * 24};
    EXPECT_EQ(ranging.service().command(kEmulatedBTPacket, bytes_of(message)).status, IoStatus::ok);
  }
  bool has_logged(std::string_view text) {
    machine.log.request_new_lines();
    run(1);
    return machine.log.has_line(text);
  }
};

TEST_F(RangingClocksTest, LogsRadioAndBluetoothTimesTogetherOnlyIfSimultaneous) {
  send_radio_time(38'400'000);
  run(150);
  send_controller_time(1'000'000);
  EXPECT_TRUE(has_logged("addTimeSyncEvent: RB t_a 38400000 t_b 1000000"));
  send_controller_time(2'000'000);
  run(250);
  send_radio_time(76'800'000);
  EXPECT_FALSE(has_logged("RB t_a 76800000 t_b 2000000")) << "they are not of the same moment";
  send_controller_time(900'000);
  EXPECT_TRUE(has_logged("addTimeSyncEvent1: RB t_b 900000 mrt_b 1000000")) << "it has gone back";
}

TEST_F(RangingClocksTest, TheHostIsNotifiedOfMissingBluetoothTimes) {
  send_controller_time(1'000'000);
  run(2'900);
  send_controller_time(4'000'000);
  run(2'900);
  EXPECT_TRUE(ranging.errors.empty());
  run(200);
  ASSERT_EQ(ranging.errors.size(), 1u);
  EXPECT_EQ(ranging.errors[0].status, RangingStatus::bluetooth_time_sync_missing);
}

// The hub forwards Bluetooth connection events only to jobs whose session starts with such an event. While such a job
// ranges, it compares the clocks at each further event.
TEST_F(RangingClocksTest, ADriftOfTheBluetoothClockIsLogged) {
  EXPECT_EQ(ranging.request(2, Ranging::kGeneralizedSessionKind), IoStatus::ok);
  EXPECT_EQ(ranging.request(3, Ranging::kPeerToPeerSessionKind), IoStatus::ok);
  const RangingTrigger trigger{.ticket = 3, .on_connection_event = 1};
  EXPECT_EQ(ranging.service().command(kTriggerRangingStart, bytes_of(trigger)).status, IoStatus::ok);
  for (const auto& [microseconds, is_logged] : {std::pair{2'900, false}, {3'100, true}}) {
    for (u32 i = 0; i < 24; ++i) {
      connect(microseconds);
      run(90);
    }
    EXPECT_EQ(has_logged("BT and BEV clocks diverge by"), is_logged) << microseconds;
  }
  EXPECT_FALSE(has_logged("[GR] requiresBluetoothConnectionEventTrigger?")) << "a line for each event";
}
}  // namespace
