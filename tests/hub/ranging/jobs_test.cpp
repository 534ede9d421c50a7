// needs: images/hubfw
// Ranging jobs as the host's daemon uses them, with a simulated radio.
#include <numeric>

#include "common/reader.h"
#include "tests/hub/ranging/ranging.h"

namespace {
TEST_F(RangingTest, StartsMeasuringDistancesAtTheRequestedTime) {
  machine.board.ranging_radio.distance = 2.5;
  EXPECT_EQ(ranging.request(7), IoStatus::ok);
  const u64 asked = machine.chip.core.now() / soc::kMicrosecond;
  EXPECT_EQ(ranging.start(7, 50'000), IoStatus::ok);
  run(500);
  ASSERT_EQ(ranging.ranges.size(), 5u);
  EXPECT_NEAR(static_cast<double>(ranging.ranges[0].time - asked), 50'000, 20);
  EXPECT_EQ(ranging.ranges[0].metres, 2.5);
  machine.board.ranging_radio.distance = 0.3;
  run(100);
  EXPECT_EQ(ranging.ranges.back().metres, 0.3);
  EXPECT_EQ(events(), (std::vector<Event>{{7, RhuneJobEvent::started, 0}}));
  EXPECT_TRUE(ranging.errors.empty());
}

TEST_F(RangingTest, CanStopAndStartAgain) {
  range(7);
  EXPECT_EQ(ranging.stop(7), IoStatus::ok);
  run(10);
  EXPECT_EQ(machine.board.ranging_radio.session_count(), 0u);
  EXPECT_EQ(ranging.start(7, 0), IoStatus::ok);
  run(10);
  EXPECT_EQ(machine.board.ranging_radio.session_count(), 1u);
  EXPECT_EQ(events(), (std::vector<Event>{{7, RhuneJobEvent::started, 0},
                                          {7, RhuneJobEvent::ended, 3},
                                          {7, RhuneJobEvent::started, 0}}));
}

TEST_F(RangingTest, TheLastMeasurementOfAStoppedSessionDoesNotRestartIt) {
  machine.board.ranging_radio.completes_cycle = true;
  range(7);
  EXPECT_EQ(ranging.stop(7), IoStatus::ok);
  run(10);
  EXPECT_EQ(events(), (std::vector<Event>{{7, RhuneJobEvent::started, 0}, {7, RhuneJobEvent::ended, 3}}));

  EXPECT_EQ(ranging.request(Ranging::initiator_request(8, Ranging::kSharedKeySessionKind)), IoStatus::ok);
  EXPECT_EQ(ranging.simulate_advertisement(false, 9, kSharing), IoStatus::ok);
  run(200);
  EXPECT_EQ(ranging.stop(8), IoStatus::ok);
  run(10);
  EXPECT_EQ(events(), (std::vector<Event>{{8, RhuneJobEvent::started, 2},
                                          {8, RhuneJobEvent::ranging, 1},
                                          {8, RhuneJobEvent::stopped, 0},
                                          {8, RhuneJobEvent::ended, 3}}));
  EXPECT_TRUE(ranging.errors.empty());
}

TEST_F(RangingTest, AStoppedJobIgnoresBluetoothConnectionEvents) {
  EXPECT_EQ(ranging.request(1, Ranging::kPeerToPeerSessionKind), IoStatus::ok);
  for (const bool is_stopped : {true, false}) {
    const RangingTrigger trigger{.ticket = 1, .on_connection_event = 1};
    EXPECT_EQ(ranging.service().command(kTriggerRangingStart, bytes_of(trigger)).status, IoStatus::ok);
    if (is_stopped) {
      EXPECT_EQ(ranging.stop(1), IoStatus::ok);
    }
    connect();
    run(100);
    EXPECT_EQ(machine.board.ranging_radio.session_count(), is_stopped ? 0u : 1u);
  }
}

// The host starts the job again before the radio has ended the previous session.
TEST_F(RangingTest, ARestartedJobWaitsForABluetoothConnectionEvent) {
  EXPECT_EQ(ranging.request(1, Ranging::kPeerToPeerSessionKind), IoStatus::ok);
  for (int i = 0; i < 2; ++i) {
    const RangingTrigger trigger{.ticket = 1, .on_connection_event = 1};
    EXPECT_EQ(ranging.service().command(kTriggerRangingStart, bytes_of(trigger)).status, IoStatus::ok);
    run(10);
    EXPECT_EQ(machine.board.ranging_radio.session_count(), 0u);
    connect();
    EXPECT_EQ(machine.board.ranging_radio.session_count(), 1u);
    EXPECT_EQ(ranging.stop(1), IoStatus::ok);
  }
}

// A cancelled job ends immediately, but its session only ends when the radio has confirmed the command to stop it.
// Neither the job nor the session may remain, whatever the moment of the cancellation: before the radio has begun the
// session, before the hub has received the radio's answer, or afterwards.
TEST_F(RangingTest, CancellingFreesTheRadioAtAnyMoment) {
  const struct {
    const char* what;
    ServiceRequest request;
    u8 advertised;  // type of this device's advertisement that starts the session; 0: none is necessary
  } cases[] = {{"fira", Ranging::initiator_request(1, Ranging::kFiraSessionKind), 0},
               {"peer to peer", Ranging::initiator_request(1, Ranging::kPeerToPeerSessionKind), 0},
               {"with a key", Ranging::initiator_request(1, Ranging::kKeyBasedSessionKind), 0},
               {"generalized", general(1), kGeneral},
               {"shared", Ranging::initiator_request(1, Ranging::kSharedKeySessionKind), kSharing}};
  for (const auto& [what, request, advertised] : cases) {
    u32 begun = 0;
    for (u32 microseconds = 0; microseconds < 700 || begun < 9; microseconds += 26) {
      ASSERT_LT(microseconds, 5'000u) << what << " does not begin";
      EXPECT_EQ(ranging.request(request), IoStatus::ok);
      if (advertised != kSharing) {
        EXPECT_EQ(ranging.start(1, 0), IoStatus::ok);
      }
      if (advertised) {
        EXPECT_EQ(ranging.simulate_advertisement(false, 9, advertised), IoStatus::ok);
      }
      machine.session.run_for(microseconds * soc::kMicrosecond);
      begun += machine.board.ranging_radio.session_count();
      EXPECT_EQ(ranging.cancel(1), IoStatus::ok);
      run(10);
      ASSERT_EQ(machine.board.ranging_radio.session_count(), 0u) << what << ' ' << microseconds;
    }
  }
  // The radio may still send measurements of a session that has already ended. The hub reports them as errors.
  for (const auto& error : ranging.errors) EXPECT_EQ(error.status, RangingStatus::radio_event_error);
  for (u16 ticket = 0; ticket < 6; ++ticket) range(ticket);  // fails if a cancelled job still exists
  EXPECT_EQ(machine.board.ranging_radio.session_count(), 6u);
  EXPECT_EQ(ranging.request(6), IoStatus::no_memory);
}

TEST_F(RangingTest, RefusesTooManyJobsOfTheSameRangingType) {
  const struct {
    const Ranging::SessionKind& kind;
    u16 jobs;
    IoStatus status;
  } cases[] = {{Ranging::kFiraSessionKind, 6, IoStatus::no_memory},
               {Ranging::kPeerToPeerSessionKind, 3, IoStatus::no_memory},
               {Ranging::kKeyBasedSessionKind, 8, IoStatus::no_memory},
               {Ranging::kGeneralizedSessionKind, 5, IoStatus::no_resources}};
  u16 ticket = 0;
  for (const auto& [kind, jobs, status] : cases) {
    for (u16 i = 0; i < jobs; ++i) EXPECT_EQ(ranging.request(++ticket, kind), IoStatus::ok) << ticket;
    EXPECT_EQ(ranging.request(99, kind), status);
  }
  for (const u16 last = ticket; ticket > last - std::size(cases); --ticket)
    EXPECT_EQ(ranging.cancel(ticket), IoStatus::ok);
}

// Commands that the reset removes from the queue are never answered. Their sessions must end anyway.
TEST_F(RangingTest, ResetEndsSessionsThatAreStillStarting) {
  for (u32 round = 0; round < 20; ++round) {
    for (u16 ticket = 0; ticket < 6; ++ticket) {
      EXPECT_EQ(ranging.request(ticket), IoStatus::ok);
      EXPECT_EQ(ranging.start(ticket, 0), IoStatus::ok);
    }
    machine.session.run_for(round * 50 * soc::kMicrosecond);
    EXPECT_EQ(ranging.reset(), IoStatus::ok);
    run(20);
    ASSERT_EQ(machine.board.ranging_radio.session_count(), 0u) << round;
    ASSERT_EQ(ranging.resets, round + 1);
  }
  range(1);
  EXPECT_EQ(machine.board.ranging_radio.session_count(), 1u);
}

TEST_F(RangingTest, ResetRestoresRangingAfterARadioFailure) {
  machine.board.ranging_radio.is_silent = true;
  range(1);
  run(600);
  ASSERT_EQ(ranging.errors.size(), 1u);
  EXPECT_EQ(ranging.errors[0].status, RangingStatus::radio_not_responding);
  machine.board.ranging_radio.is_silent = false;
  EXPECT_EQ(ranging.reset(), IoStatus::ok);
  run(10);
  EXPECT_EQ(ranging.resets, 1u);
  range(2);
  run(10);
  EXPECT_FALSE(ranging.ranges.empty());
}

// The queue of commands to the radio is full when the host cancels the job, so the command that ends the radio's
// session cannot be sent. The hub must send it later, because nothing else ends the session.
TEST_F(RangingTest, EndsTheRadiosSessionLaterIfTheCommandQueueIsFull) {
  range(1);
  machine.board.ranging_radio.is_silent = true;
  const u32 hello = radio_message(kRadioCommand, kRadioHello);
  IoStatus status = IoStatus::ok;
  for (u32 sent = 0; sent < 60 && status == IoStatus::ok; ++sent)
    status = ranging.service().command(kForwardToRadio, bytes_of(hello)).status;
  EXPECT_EQ(status, IoStatus::not_responding);
  EXPECT_EQ(ranging.cancel(1), IoStatus::ok);
  run(10);
  EXPECT_EQ(machine.board.ranging_radio.session_count(), 1u);
  machine.board.ranging_radio.is_silent = false;
  EXPECT_EQ(ranging.reset(), IoStatus::ok);
  run(600);  // until the hub has given up waiting for the radio's answers
  EXPECT_EQ(machine.board.ranging_radio.session_count(), 0u);
}

TEST_F(RangingTest, JobsContinueDuringHostSleepOnlyIfAllowed) {
  run(31'000);  // this test reads the log, which the hub only sends after 30 s
  range(1);
  EXPECT_EQ(ranging.request(2, Ranging::kPeerToPeerSessionKind, true), IoStatus::ok);
  EXPECT_EQ(ranging.start(2, 0), IoStatus::ok);
  run(10);
  EXPECT_EQ(machine.board.ranging_radio.session_count(), 2u);
  machine.driver.stop();
  run(10);
  EXPECT_EQ(machine.board.ranging_radio.session_count(), 1u);
  machine.driver.start();
  machine.log.request_new_lines();
  run(10);
  const auto reports_sleep = [](const host::PackedLogLine& line) {
    return line.text.find("shouldDestructOnApSleep") != std::string::npos;
  };
  EXPECT_EQ(std::ranges::count_if(machine.log.lines, reports_sleep), 2) << "one line for each job";
}

TEST_F(RangingTest, AWakingHostIsNotifiedOfEndedSessions) {
  EXPECT_EQ(ranging.request(1, Ranging::kPeerToPeerSessionKind, true), IoStatus::ok);
  EXPECT_EQ(ranging.start(1, 0), IoStatus::ok);
  run(10);
  events();
  machine.driver.stop();
  run(10);
  machine.board.ranging_radio.end_sessions();
  run(10);
  for (const std::vector<Event>& reported :
       {std::vector<Event>{{1, RhuneJobEvent::ended, RhuneJobEvent::completed}}, {}}) {
    machine.driver.start();
    run(10);
    EXPECT_EQ(events(), reported);
    machine.driver.stop();
    run(10);
  }
}

TEST_F(RangingTest, AWakingHostIsNotifiedOfACompletedReset) {
  range(1);
  machine.board.ranging_radio.fault = [](u32) { return soc::RangingRadio::Fault::late; };
  EXPECT_EQ(ranging.reset(), IoStatus::ok);
  machine.driver.stop();
  run(2'000);
  EXPECT_EQ(ranging.resets, 0u);
  machine.driver.start();
  run(10);
  EXPECT_EQ(ranging.resets, 1u);
}

TEST(FirstRanging, AWakingHostIsNotifiedThatClocksAreSynchronised) {
  Booted machine;
  Ranging ranging(machine);
  EXPECT_EQ(ranging.request(1, Ranging::kPeerToPeerSessionKind, true), IoStatus::ok);
  machine.driver.stop();
  machine.session.run_for(soc::kSecond);
  ranging.others.clear();
  machine.driver.start();
  machine.session.run_for(10 * soc::kMillisecond);
  ASSERT_EQ(ranging.others.size(), 1u);
  EXPECT_EQ(ranging.others[0].kind, HostReportKind::clocks);
  EXPECT_EQ(ranging.others[0].payload[0], 1);
}

// The clocks are synchronised only after the host has fallen asleep.
TEST(FirstRanging, TheHostReceivesAConvertedTimeAfterItsSleep) {
  Booted machine;
  Ranging ranging(machine);
  const ConvertTimeCommandPacket request{.from = RangingClock::hub, .to = RangingClock::bluetooth, .time = 7};
  EXPECT_EQ(ranging.service().command(kConvertTime, bytes_of(request)).status, IoStatus::ok);
  machine.driver.stop();
  machine.session.run_for(soc::kSecond);
  machine.driver.start();
  machine.session.run_for(10 * soc::kMillisecond);
  ASSERT_EQ(ranging.others.size(), 1u);
  EXPECT_EQ(ranging.others[0].kind, HostReportKind::converted_time);
  EXPECT_EQ(ranging.others[0].as<TimeConversionResult>().result, 7u);
}

// Jobs must survive, and start again on request, whatever was in progress when the radio restarted.
TEST_F(RangingTest, SurvivesARestartOfTheRadio) {
  EXPECT_EQ(ranging.request(1), IoStatus::ok);
  for (u32 microseconds = 0; microseconds < 700; microseconds += 50) {
    EXPECT_EQ(ranging.start(1, 0), IoStatus::ok);
    machine.session.run_for(microseconds * soc::kMicrosecond);
    machine.board.ranging_radio.reset();
    run(1);
    ignore(ranging.start(1, 0));  // too early: the radio has not opened yet
    run(1);
    ranging.open();
  }
  EXPECT_EQ(ranging.start(1, 0), IoStatus::ok);
  run(10);
  EXPECT_EQ(machine.board.ranging_radio.session_count(), 1u);
}

// The radio measures distances while only the image restarts. It then gets its firmware again.
TEST_F(RangingTest, WorksAfterARestartOfTheImage) {
  range(1);
  machine.restart();
  ASSERT_TRUE(machine.session.run_until(machine.session.is_up));
  ranging.open();
  EXPECT_EQ(machine.board.ranging_radio.session_count(), 0u);
  ranging.ranges.clear();
  range(2);
  run(100);
  EXPECT_FALSE(ranging.ranges.empty());
  EXPECT_TRUE(ranging.errors.empty());
  EXPECT_EQ(machine.board.ranging_radio.session_count(), 1u);
}

// The radio restarts during a session, or after the command to stop it, so it does not report the end itself.
TEST_F(RangingTest, ARestartOfTheRadioEndsEachSessionOnce) {
  soc::RangingRadio& radio = machine.board.ranging_radio;
  radio.end_delay = 50 * soc::kMillisecond;
  for (const auto& kind :
       {Ranging::kFiraSessionKind, Ranging::kPeerToPeerSessionKind, Ranging::kKeyBasedSessionKind,
        Ranging::kSharedKeySessionKind, Ranging::kGeneralizedSessionKind})
    for (const bool is_stopped : {false, true}) {
      const bool is_general = kind.kind == Ranging::kGeneralizedSessionKind.kind;
      EXPECT_EQ(ranging.request(is_general ? general(1) : Ranging::initiator_request(1, kind)), IoStatus::ok);
      ignore(ranging.start(1, 1));
      EXPECT_EQ(ranging.simulate_advertisement(false, 9, is_general ? kGeneral : kSharing), IoStatus::ok);
      run(50);
      EXPECT_EQ(radio.session_count(), 1u);
      if (is_stopped) {
        EXPECT_EQ(ranging.stop(1), IoStatus::ok);
        run(5);
      }
      radio.reset();
      run(1);
      ranging.open();
      run(50);
      // A generalized session continues with the next advertisement.
      EXPECT_EQ(std::ranges::count(events(), u8{RhuneJobEvent::ended}, &Event::event),
                !is_general || is_stopped)
          << int{kind.kind} << is_stopped;
      EXPECT_EQ(ranging.cancel(1), IoStatus::ok);
      events();
    }
}

// The host is notified that the session has ended, so the next Bluetooth connection event must not start it again.
TEST_F(RangingTest, AConnectionStartsNoJobAfterARestartOfTheRadio) {
  EXPECT_EQ(ranging.request(1, Ranging::kPeerToPeerSessionKind), IoStatus::ok);
  const RangingTrigger trigger{.ticket = 1, .on_connection_event = 1};
  EXPECT_EQ(ranging.service().command(kTriggerRangingStart, bytes_of(trigger)).status, IoStatus::ok);
  connect();
  EXPECT_EQ(machine.board.ranging_radio.session_count(), 1u);
  machine.board.ranging_radio.reset();
  run(1);
  ranging.open();
  run(50);
  connect();
  EXPECT_EQ(machine.board.ranging_radio.session_count(), 0u);
}

// The radio has restarted, but the host has not loaded its firmware yet.
TEST_F(RangingTest, ASessionThatTheRadioCannotStartIsReportedAsEnded) {
  machine.board.ranging_radio.reset();
  run(5);
  range(1);
  EXPECT_EQ(events(), (std::vector<Event>{{1, RhuneJobEvent::started, 0},
                                          {1, RhuneJobEvent::ended, RhuneJobEvent::other}}));
}

// Until the clocks are synchronised again, the hub refuses to start the job.
TEST_F(RangingTest, ReportsSynchronisedClocksAfterTheRadiosRestart) {
  EXPECT_EQ(ranging.request(1, Ranging::kKeyBasedSessionKind), IoStatus::ok);
  machine.board.ranging_radio.reset();
  run(1);
  ranging.open();
  EXPECT_EQ(ranging.start(1, 1), IoStatus::error);
  ranging.others.clear();
  ASSERT_TRUE(machine.session.run_until([&] { return !ranging.others.empty(); }));
  EXPECT_EQ(ranging.others[0].kind, HostReportKind::clocks);
  EXPECT_EQ(ranging.start(1, 1), IoStatus::ok);
}

TEST_F(RangingTest, AJobStartsOnTimeAfterTheRadiosRestart) {
  EXPECT_EQ(ranging.request(1), IoStatus::ok);
  machine.board.ranging_radio.reset();
  run(1);
  ranging.open();
  run(50);
  const u64 asked = machine.chip.core.now() / soc::kMicrosecond;
  EXPECT_EQ(ranging.start(1, 100'000), IoStatus::ok);
  run(150);
  ASSERT_FALSE(ranging.ranges.empty());
  EXPECT_NEAR(static_cast<double>(ranging.ranges[0].time - asked), 100'000, 20);
}

TEST_F(RangingTest, ReportsWhenMeasurementsOfAKeyBasedSessionFail) {
  struct Health {
    u8 reason;
    u8 health;
    bool operator==(const Health&) const = default;
  };
  const auto healths = [&] {
    std::vector<Health> healths;
    for (const RhuneHostReport& report : std::exchange(ranging.others, {}))
      if (report.kind == HostReportKind::session_statistics)
        healths.push_back({report.payload[0], report.payload[3]});
    return healths;
  };
  EXPECT_EQ(ranging.request(5, Ranging::kKeyBasedSessionKind), IoStatus::ok);
  EXPECT_EQ(ranging.start(5, 100'000), IoStatus::ok);
  run(6'000);
  EXPECT_EQ(healths(), (std::vector<Health>{{1, 1}}));
  machine.board.ranging_radio.successes = 0;
  run(6'000);
  EXPECT_EQ(healths(), (std::vector<Health>{{1, 2}}));
  EXPECT_EQ(ranging.service().command(kTovikGetSessionStats, bytes_of(u32{5})).status, IoStatus::ok);
  EXPECT_EQ(healths(), (std::vector<Health>{{0, 2}}));
  EXPECT_EQ(ranging.stop(5), IoStatus::ok);
  run(10);
  EXPECT_EQ(machine.board.ranging_radio.session_count(), 0u);
  EXPECT_EQ(ranging.start(5, 100'000), IoStatus::ok);
  EXPECT_EQ(ranging.start(5, 100'000), IoStatus::error) << "it has started already";
}

TEST_F(RangingTest, AReplacedKeyBasedSessionCausesNoAlert) {
  machine.board.ranging_radio.completes_cycle = true;
  EXPECT_EQ(ranging.request(5, Ranging::kKeyBasedSessionKind), IoStatus::ok);
  EXPECT_EQ(ranging.start(5, 1), IoStatus::ok);
  run(50);
  EXPECT_EQ(ranging.request(5, Ranging::kKeyBasedSessionKind), IoStatus::ok);
  run(10);
  EXPECT_EQ(machine.board.ranging_radio.session_count(), 0u);
  EXPECT_EQ(std::ranges::count(ranging.others, HostReportKind::session_statistics, &RhuneHostReport::kind),
            0);
}

// The host requests a second session with the same key before it cancels the first job.
TEST_F(RangingTest, ReportsAKeyBasedSessionUnderItsOwnTicket) {
  for (const u16 ticket : {1, 2}) {
    constexpr u32 kSession = 12;
    ServiceRequest request = Ranging::initiator_request(ticket, Ranging::kKeyBasedSessionKind);
    request.range_enable[kSession] = 7;
    EXPECT_EQ(ranging.request(request), IoStatus::ok);
    EXPECT_EQ(ranging.start(ticket, 1), IoStatus::ok);
    run(10);
    ranging.others.clear();
    run(100);  // one block
    EXPECT_EQ(ranging.service().command(kTovikGetSessionStats, bytes_of(u32{7})).status, IoStatus::ok);
    ASSERT_EQ(ranging.others.size(), 2u);
    for (const RhuneHostReport& report : ranging.others) EXPECT_EQ(report.payload[1], ticket);
    EXPECT_EQ(ranging.stop(ticket), IoStatus::ok);
    run(10);
  }
}

TEST_F(RangingTest, ReportsFailedKeyBasedSessionsAfterTheHostWakes) {
  EXPECT_EQ(ranging.request(5, Ranging::kKeyBasedSessionKind, true), IoStatus::ok);
  EXPECT_EQ(ranging.start(5, 100'000), IoStatus::ok);
  run(6'000);
  machine.driver.stop();
  run(1'000);
  ranging.others.clear();
  machine.board.ranging_radio.successes = 0;
  run(6'000);
  EXPECT_TRUE(ranging.others.empty());
  machine.driver.start();
  run(10);
  ASSERT_FALSE(ranging.others.empty());
  EXPECT_EQ(ranging.others[0].kind, HostReportKind::session_statistics);
}

TEST_F(RangingTest, RefusedCommandsReturnTheReason) {
  const auto refusal = [&](u32 code, std::span<const std::byte> data) {
    const auto answer = ranging.service().command(code, data, sizeof(RhuneErrorRecord));
    return answer.status;
  };
  const u8 packet[133] = {};
  const auto bytes = std::as_bytes(std::span(packet));
  ServiceRequest unknown{};
  unknown.kind = 50;
  const struct {
    const char* what;
    IoStatus expected, status;
  } cases[] = {
      {"a long trigger", IoStatus::bad_argument, refusal(kTriggerRangingStart, bytes.first(30))},
      {"a short request", IoStatus::bad_argument, refusal(kNewServiceRequest, bytes.first(132))},
      {"an unknown kind", IoStatus::error, refusal(kNewServiceRequest, bytes_of(unknown))},
      {"no such job", IoStatus::not_found, refusal(kTriggerRangingStart, bytes.first(29))},
      {"nothing to cancel", IoStatus::error, refusal(kCancelServiceRequest, bytes.first(2))},
      {"two keys", IoStatus::error, refusal(kTovikDeleteKeys, std::as_bytes(std::span("\2\0\0\0\0\0\0\0")))},
      {"a message that is none", IoStatus::bad_argument, refusal(kEmulatedBTPacket, bytes.first(20))},
      {"no permission", IoStatus::unsupported, refusal(kSPMIPassthrough, bytes.first(20))},
      {"an unknown command", IoStatus::unsupported, refusal(0x2A, bytes)},
  };
  for (const auto& [what, expected, status] : cases) EXPECT_EQ(status, expected) << what;
}

// The radio's clock deviates from the hub's clock by more than in any real device.
TEST(AnHourOfRanging, StartsOnTimeDespiteDriftingClocks) {
  host::HubMachine machine("hubfw", {}, {.inertial = soc::HubBoardOptions::InertialSensor::none});
  machine.board.ranging_radio.drift = 40;
  machine.session.boot();
  Ranging ranging(machine);
  EXPECT_EQ(ranging.request(1, Ranging::kFiraSessionKind, true), IoStatus::ok);
  for (const u64 seconds : {8, 60, 600, 1130, 1800}) {
    machine.session.run_for(seconds * soc::kSecond);
    ranging.ranges.clear();
    const u64 asked = machine.chip.core.now() / soc::kMicrosecond;
    EXPECT_EQ(ranging.start(1, 100'000), IoStatus::ok);
    machine.session.run_for(150 * soc::kMillisecond);
    ASSERT_FALSE(ranging.ranges.empty());
    EXPECT_NEAR(static_cast<double>(ranging.ranges[0].time - asked), 100'000, 20) << seconds;
    EXPECT_EQ(ranging.stop(1), IoStatus::ok);
    machine.session.run_for(10 * soc::kMillisecond);
  }
}

TEST_F(RangingTest, RangesOnlyWithAllowedAdvertisers) {
  const soc::RangingRadio& radio = machine.board.ranging_radio;
  EXPECT_EQ(ranging.request(Ranging::responder_request(1, Ranging::kSharedKeySessionKind)), IoStatus::ok);
  allow({5, 6});
  for (const u64 address : {4, 5, 5, 6, 7}) {
    EXPECT_EQ(ranging.simulate_advertisement(true, address, kSharing), IoStatus::ok);
    run(5);
  }
  EXPECT_EQ(radio.session_count(), 2u);
  allow({5});
  run(5);
  EXPECT_EQ(radio.session_count(), 1u);

  EXPECT_EQ(ranging.request(2, Ranging::kSharedKeySessionKind), IoStatus::ok);
  EXPECT_EQ(ranging.simulate_advertisement(false, 9, kSharing), IoStatus::ok);
  run(150);
  EXPECT_EQ(radio.session_count(), 2u);
  EXPECT_FALSE(ranging.ranges.empty());
  EXPECT_EQ(ranging.reset(), IoStatus::ok);
  run(5);
  EXPECT_EQ(radio.session_count(), 0u);
}

// The sessions with the previously allowed devices are still ending when the new devices advertise, so there is only
// room for one of them.
TEST_F(RangingTest, ANewAllowlistDoesNotEndNewSessions) {
  const soc::RangingRadio& radio = machine.board.ranging_radio;
  constexpr u8 kMaxAllowed = 24;
  std::vector<u8> addresses(kMaxAllowed), new_addresses(kMaxAllowed);
  std::iota(addresses.begin(), addresses.end(), u8{1});
  std::iota(new_addresses.begin(), new_addresses.end(), u8{101});
  EXPECT_EQ(ranging.request(Ranging::responder_request(1, Ranging::kSharedKeySessionKind)), IoStatus::ok);
  allow(addresses);
  for (const u8 address : addresses) {
    EXPECT_EQ(ranging.simulate_advertisement(true, address, kSharing), IoStatus::ok);
    run(3);
  }
  EXPECT_EQ(radio.session_count(), kMaxAllowed);
  allow(new_addresses);
  for (const u32 sessions : {1, 2}) {
    for (const u8 address : {101, 102})
      EXPECT_EQ(ranging.simulate_advertisement(true, address, kSharing), IoStatus::ok);
    run(50);
    EXPECT_EQ(radio.session_count(), sessions);
  }
}

TEST_F(RangingTest, ReportsTheAddressOfTheRequestingDevice) {
  EXPECT_EQ(ranging.request(Ranging::responder_request(1, Ranging::kSharedKeySessionKind)), IoStatus::ok);
  allow({5});
  EXPECT_EQ(ranging.simulate_advertisement(true, 5, kSharing), IoStatus::ok);
  run(150);
  EXPECT_EQ(events(), (std::vector<Event>{{1, RhuneJobEvent::started, 2}, {1, RhuneJobEvent::ranging, 1}}));
  EXPECT_TRUE(ranging.errors.empty());
  ASSERT_FALSE(ranging.others.empty());
  const RhuneHostReport& report = ranging.others.back();
  EXPECT_EQ(report.kind, HostReportKind::generalized_status);
  constexpr u32 kAddress = 11 + 35;  // offset in the radio's record
  EXPECT_EQ(report.payload[kAddress], 5);
}

// The host is notified when the radio has ended the last session.
TEST_F(RangingTest, AStoppedResponderReportsTheEndOfItsSessions) {
  EXPECT_EQ(ranging.request(Ranging::responder_request(1, Ranging::kSharedKeySessionKind)), IoStatus::ok);
  allow({5, 6});
  for (const u64 address : {5, 6}) {
    EXPECT_EQ(ranging.simulate_advertisement(true, address, kSharing), IoStatus::ok);
    run(50);
  }
  events();
  EXPECT_EQ(ranging.stop(1), IoStatus::ok);
  run(10);
  EXPECT_EQ(events(), (std::vector<Event>{{1, RhuneJobEvent::stopped, 0},
                                          {1, RhuneJobEvent::ended, RhuneJobEvent::completed}}));
}

// After a stop, the radio first completes the session's cycle. Until then, it refuses to start the session again.
TEST_F(RangingTest, ReportsTheEndOfASessionDespiteARefusedRestart) {
  machine.board.ranging_radio.end_delay = 80 * soc::kMillisecond;
  for (const Ranging::SessionKind* const kind :
       {&Ranging::kFiraSessionKind, &Ranging::kPeerToPeerSessionKind, &Ranging::kKeyBasedSessionKind}) {
    EXPECT_EQ(ranging.request(1, *kind), IoStatus::ok);
    EXPECT_EQ(ranging.start(1, 1), IoStatus::ok);
    run(50);
    EXPECT_EQ(ranging.stop(1), IoStatus::ok);
    run(5);
    EXPECT_EQ(ranging.start(1, 1), IoStatus::ok);
    run(5);
    events();
    run(100);
    EXPECT_EQ(events(), (std::vector<Event>{{1, RhuneJobEvent::ended, RhuneJobEvent::completed}}));
  }
}

TEST_F(RangingTest, ReportsWhyASessionEnded) {
  const struct {
    const Ranging::SessionKind& kind;
    u16 reason;
    u8 reported;
    const char *tag, *line;
  } cases[] = {
      {Ranging::kPeerToPeerSessionKind, kRadioCompleted, 3, "[]", "P2P ErrorSessionCompleted. Ticket 7"},
      {Ranging::kPeerToPeerSessionKind, 5, 0, "[]", "P2P RhuneFWErrorCode 5 for ticket 7"},
      {Ranging::kKeyBasedSessionKind, kRadioSyncTimeout, 5, "[]", "#tovik ErrorSessionSyncTimeout. Tkt 7"},
      {Ranging::kKeyBasedSessionKind, kRadioWrongSyncWord, 4, "[]", "#tovik SessionWrongSync.  Tkt 7"},
      {Ranging::kKeyBasedSessionKind, kRadioSequenceExhausted, 0, "[ERR]",
       "#tovik RhuneFWErrorCode 73 for ticket 7"},
      {Ranging::kFiraSessionKind, kRadioCompleted, 3, "[]", "#fira SessionCompleted. Tkt 7"},
      {Ranging::kFiraSessionKind, kRadioSyncTimeout, 5, "[ERR]", "#fira ErrorSessionSyncTimeout. Tkt 7"},
      {Ranging::kFiraSessionKind, kRadioWrongSyncWord, 4, "[ERR]", "#fira SessionWrongSync.  Tkt 7"},
      {Ranging::kFiraSessionKind, kRadioTooLate, 0, "[ERR]", "#fira RhuneFWErrorCode 0x23 for ticket 7"},
      {Ranging::kFiraSessionKind, kRadioSequenceExhausted, 0, "[ERR]",
       "#fira ErrorSTSIndexExhausted.  Tkt 7"},
      {Ranging::kSharedKeySessionKind, kRadioCompleted, 3, "[]",
       "P2S Responder ErrorSessionCompleted. Ticket 7"},
      {Ranging::kSharedKeySessionKind, 5, 0, "[ERR]", "P2S Responder RhuneFWErrorCode 5 for ticket 7"},
  };
  allow({5});
  run(31'000);  // this test reads the log, which the hub only sends after 30 s
  for (const auto& [kind, reason, reported, tag, line] : cases) {
    EXPECT_EQ(ranging.request(Ranging::responder_request(7, kind)), IoStatus::ok);
    const bool is_shared = kind.kind == Ranging::kSharedKeySessionKind.kind;
    EXPECT_EQ(is_shared ? ranging.simulate_advertisement(true, 5, 15) : ranging.start(7, 0), IoStatus::ok);
    run(10);
    events();
    machine.log.lines.clear();
    const RangeCompleteEvent event{.session = 0, .reason = reason};
    receive_from_radio(event);
    machine.log.request_new_lines();
    run(1);
    EXPECT_EQ(events(), (std::vector<Event>{{7, RhuneJobEvent::ended, reported}})) << line;
    const std::string begin = std::string("#bevrhune ") + tag + " (", end = std::string(") ") + line;
    EXPECT_TRUE(std::ranges::any_of(machine.log.lines, [&](const host::PackedLogLine& seen) {
      return seen.text.starts_with(begin) && seen.text.ends_with(end);
    })) << line;
    EXPECT_EQ(ranging.cancel(7), IoStatus::ok);
    run(10);
  }
}

// Errors of other sessions already have a line of their own.
TEST_F(RangingTest, OnlyFiraAndKeyBasedErrorReportsAreLogged) {
  run(31'000);  // this test reads the log, which the hub only sends after 30 s
  for (const auto& [kind, is_logged] :
       {std::pair{Ranging::kPeerToPeerSessionKind, false}, {Ranging::kKeyBasedSessionKind, true}}) {
    EXPECT_EQ(ranging.request(7, kind), IoStatus::ok);
    ignore(ranging.start(7, 1000));  // fails to convert the time, since the clocks are not synchronised yet
    machine.log.request_new_lines();
    run(1);
    ASSERT_EQ(ranging.errors.size(), 1u);
    EXPECT_EQ(ranging.errors[0].detail, RangingErrorDetail::time_not_converted);
    EXPECT_EQ(machine.log.has_line("Reporting Error."), is_logged);
    EXPECT_EQ(ranging.cancel(7), IoStatus::ok);
    ranging.errors.clear();
    machine.log.lines.clear();
  }
}

TEST_F(RangingTest, RequestedSessionsWaitForABluetoothAdvertisement) {
  const soc::RangingRadio& radio = machine.board.ranging_radio;
  EXPECT_EQ(ranging.request(general(3)), IoStatus::ok);
  EXPECT_EQ(ranging.simulate_advertisement(false, 9, kGeneral), IoStatus::ok);
  run(5);
  EXPECT_EQ(radio.session_count(), 0u) << "the host has not started it";
  EXPECT_EQ(ranging.start(3, 0), IoStatus::ok);
  EXPECT_EQ(ranging.simulate_advertisement(false, 9, kGeneral + 5), IoStatus::ok);
  run(5);
  EXPECT_EQ(radio.session_count(), 0u) << "another kind of advertisement";
  EXPECT_EQ(ranging.simulate_advertisement(false, 9, kGeneral), IoStatus::ok);
  run(150);
  EXPECT_EQ(radio.session_count(), 1u);
  EXPECT_EQ(ranging.start(3, 0), IoStatus::ok);
  run(5);
  EXPECT_EQ(radio.session_count(), 0u);
  EXPECT_EQ(ranging.simulate_advertisement(false, 9, kGeneral), IoStatus::ok);
  run(150);
  EXPECT_EQ(radio.session_count(), 1u);
  EXPECT_EQ(ranging.stop(3), IoStatus::ok);
  run(5);
  EXPECT_EQ(radio.session_count(), 0u);
  EXPECT_EQ(events(), (std::vector<Event>{{3, RhuneJobEvent::started, 2},
                                          {3, RhuneJobEvent::ranging, 1},
                                          {3, RhuneJobEvent::ranging, 1},
                                          {3, RhuneJobEvent::ended, 3}}));
}

TEST_F(RangingTest, AnswersTwoDevicesThatAdvertiseAlternately) {
  EXPECT_EQ(ranging.simulate_advertisement(false, 9, kGeneral), IoStatus::ok);
  for (const u16 peer : {5, 6}) {
    ServiceRequest request = general(peer);
    request.range_enable[6] = 1;  // the other device starts the session
    EXPECT_EQ(ranging.request(request), IoStatus::ok);
    const RangingTrigger trigger{.ticket = peer, .peer = peer};
    EXPECT_EQ(ranging.service().command(kTriggerRangingStart, bytes_of(trigger)).status, IoStatus::ok);
  }
  EXPECT_EQ(ranging.simulate_advertisement(false, 9, kGeneral), IoStatus::ok);
  for (const u64 peer : {6, 5, 6, 5}) {
    EXPECT_EQ(ranging.simulate_advertisement(true, peer, kGeneral), IoStatus::ok);
    run(50);
  }
  EXPECT_EQ(machine.board.ranging_radio.session_count(), 2u);
}

TEST_F(RangingTest, BluetoothAddressChangeDoesNotResetTheMeasurementRate) {
  const auto count = [&] {
    run(200);
    ranging.ranges.clear();
    run(2'000);
    return ranging.ranges.size();
  };
  const auto begin = [&](u64 own_address) {
    EXPECT_EQ(ranging.simulate_advertisement(false, own_address, kGeneral), IoStatus::ok);
    run(10);
  };
  EXPECT_EQ(ranging.request(general(3)), IoStatus::ok);
  EXPECT_EQ(ranging.start(3, 0), IoStatus::ok);
  begin(9);
  EXPECT_EQ(count(), 20u);
  set_subrate(3, 1);
  EXPECT_EQ(count(), 10u);
  begin(10);  // this device's address changes, so its session has to start again
  EXPECT_EQ(machine.board.ranging_radio.session_count(), 0u);
  begin(10);
  EXPECT_EQ(count(), 10u);

  const auto refuse_subrate = [](u32 command) {
    return command == kRadioSubrate ? soc::RangingRadio::Fault::refused : soc::RangingRadio::Fault::none;
  };
  machine.board.ranging_radio.fault = refuse_subrate;
  set_subrate(3, 3);
  run(10);
  machine.board.ranging_radio.fault = nullptr;
  for (int i = 0; i < 2; ++i) begin(12);
  EXPECT_EQ(count(), 10u) << "a refused rate has no later effect";

  // At a low rate, a change takes effect late. Until then, the radio refuses further ones.
  set_subrate(3, 19);
  run(250);
  set_subrate(3, 1);
  run(1'100);
  machine.board.ranging_radio.fault = refuse_subrate;
  set_subrate(3, 3);
  run(1'000);
  machine.board.ranging_radio.fault = nullptr;
  EXPECT_EQ(count(), 10u);
  for (int i = 0; i < 2; ++i) begin(13);
  EXPECT_EQ(count(), 10u) << "the accepted rate stays";

  machine.board.ranging_radio.lateness = 50 * soc::kMillisecond;
  machine.board.ranging_radio.fault = [](u32 command) {
    return command == kEnableGeneralizedRanging ? soc::RangingRadio::Fault::late
                                                : soc::RangingRadio::Fault::none;
  };
  for (int i = 0; i < 2; ++i) begin(11);
  EXPECT_EQ(count(), 10u) << "the first measurement precedes the answer to the start";
  EXPECT_TRUE(ranging.errors.empty());
}

// The radio reports the end of the previous session at about the time when the new one starts. The host requests a new
// rate before each restart, so the radio never applies it to the previous session.
TEST_F(RangingTest, TheMeasurementRateCanBeChangedAfterARestart) {
  range_after_advertisement(general(3));
  for (u32 microseconds = 0; microseconds < 700; microseconds += 50) {
    const SubrateRequest rate{3, static_cast<u8>(1 + microseconds / 50 % 2)};
    ASSERT_EQ(ranging.service().command(kUpdateSubrate, bytes_of(rate)).status, IoStatus::ok) << microseconds;
    run(2);
    EXPECT_EQ(ranging.start(3, 0), IoStatus::ok);
    machine.session.run_for(microseconds * soc::kMicrosecond);
    for (int i = 0; i < 2; ++i) {
      EXPECT_EQ(ranging.simulate_advertisement(false, 9, kGeneral), IoStatus::ok);
      run(350);
    }
  }
}

// The radio applies the first new rate before it answers the request.
TEST_F(RangingTest, TheMeasurementRateCanBeChangedAfterALateAnswer) {
  using Fault = soc::RangingRadio::Fault;
  machine.board.ranging_radio.lateness = 150 * soc::kMillisecond;
  machine.board.ranging_radio.fault = [](u32 command) {
    return command == kRadioSubrate ? Fault::late : Fault::none;
  };
  range_after_advertisement(general(3));
  for (const u8 subrate : {1, 2}) {
    set_subrate(3, subrate);
    run(300);
  }
}

// After a restart, the hub restores the measurement rate without a report. If this fails, the host gets reports again.
TEST_F(RangingTest, ReportsTheMeasurementRateAfterItCouldNotBeRestored) {
  range_after_advertisement(general(3));
  run(50);
  set_subrate(3, 1);
  run(200);
  EXPECT_EQ(subrate_report_count(), 1);
  for (int i = 0; i < 2; ++i) {  // this device's address changes, so its session has to start again
    EXPECT_EQ(ranging.simulate_advertisement(false, 10, kGeneral), IoStatus::ok);
    run(50);
  }
  const struct {
    u32 header = radio_message(kRadioEvent, kSubrateChanged);
    u16 status = kRadioBusy, session = 0;
  } failure;
  receive_from_radio(failure);
  EXPECT_EQ(subrate_report_count(), 2);
  run(200);
  EXPECT_EQ(subrate_report_count(), 3);
}

// The radio ends the session because the other device is out of range. The session continues when it has returned, but
// the radio refuses the first attempt.
TEST_F(RangingTest, AContinuedSessionKeepsItsMeasurementRate) {
  range_after_advertisement(general(3));
  set_subrate(3, 1);
  run(300);
  const RangeCompleteEvent end{.session = 0, .reason = kRadioSyncTimeout};
  receive_from_radio(end);
  for (const u16 refusal : {5, 0}) {
    machine.board.ranging_radio.refuses_with = refusal;
    ranging.others.clear();
    EXPECT_EQ(ranging.simulate_advertisement(false, 9, kGeneral), IoStatus::ok);
    run(300);
  }
  EXPECT_EQ(subrate_report_count(), 1);
  ranging.ranges.clear();
  run(2'000);
  EXPECT_EQ(ranging.ranges.size(), 10u);

  machine.board.ranging_radio.end_sessions();  // this end is reported, so the rate is no longer valid
  run(10);
  EXPECT_EQ(ranging.start(3, 0), IoStatus::ok);
  for (const u64 own_address : {9, 10, 10}) {
    EXPECT_EQ(ranging.simulate_advertisement(false, own_address, kGeneral), IoStatus::ok);
    run(150);
  }
  ranging.ranges.clear();
  run(2'000);
  EXPECT_EQ(ranging.ranges.size(), 20u);
}

// The host stops the job while its session restarts because this device's address has changed.
TEST_F(RangingTest, ReportsANewMeasurementRateAfterAStop) {
  EXPECT_EQ(ranging.request(general(3)), IoStatus::ok);
  for (const u64 own_address : {9, 10}) {
    EXPECT_EQ(ranging.start(3, 0), IoStatus::ok);
    EXPECT_EQ(ranging.simulate_advertisement(false, own_address, kGeneral), IoStatus::ok);
    run(150);
    set_subrate(3, 1);
    ranging.others.clear();
    run(200);
    EXPECT_EQ(subrate_report_count(), 1);
    EXPECT_EQ(ranging.simulate_advertisement(false, 10, kGeneral), IoStatus::ok);
    run(10);
    EXPECT_EQ(ranging.stop(3), IoStatus::ok);
    run(10);
  }
}

// The host selects a lower rate and goes to sleep before the radio has applied it.
struct RateChangedDuringSleep : RangingTest {
  RateChangedDuringSleep() {
    ServiceRequest request = general(3);
    request.outlives_host_sleep = 1;
    range_after_advertisement(request);
    set_subrate(3, 1);
    machine.driver.stop();
    run(300);
  }
};

TEST_F(RateChangedDuringSleep, IsReportedWhenTheHostWakes) {
  ranging.others.clear();
  for (const u64 expected : {1, 0}) {
    machine.driver.start();
    run(10);
    ASSERT_EQ(ranging.others.size(), expected);
    if (expected) {
      EXPECT_EQ(ranging.others[0].payload[4], 1) << "the current subrate";
    }
    ranging.others.clear();
    machine.driver.stop();
    run(10);
  }
}

// The radio restarts before the host wakes, so the session only continues afterwards.
TEST_F(RateChangedDuringSleep, IsReportedWhenTheSessionContinues) {
  machine.board.ranging_radio.reset();
  run(100);
  machine.driver.start();
  run(10);
  ranging.open();
  run(50);
  ranging.others.clear();
  EXPECT_EQ(ranging.simulate_advertisement(false, 9, kGeneral), IoStatus::ok);
  run(300);
  EXPECT_EQ(subrate_report_count(), 1);
}

// The radio refuses to restore the rate after a restart of the session. The host then requests the rate again.
TEST_F(RangingTest, ReportsTheMeasurementRateAfterARefusal) {
  using Fault = soc::RangingRadio::Fault;
  const auto request_rate = [&] {
    set_subrate(3, 1);
    ranging.others.clear();
    run(300);
    EXPECT_EQ(subrate_report_count(), 1);
  };
  range_after_advertisement(general(3));
  request_rate();
  machine.board.ranging_radio.fault = [](u32 command) {
    return command == kRadioSubrate ? Fault::refused : Fault::none;
  };
  for (int i = 0; i < 2; ++i) {  // this device's address changes, so its session has to start again
    EXPECT_EQ(ranging.simulate_advertisement(false, 10, kGeneral), IoStatus::ok);
    run(150);
  }
  machine.board.ranging_radio.fault = nullptr;
  request_rate();
}

TEST_F(RangingTest, AdvertisementsUpdateAGeneralizedSessionOneAtATime) {
  u32 updates = 0;
  machine.board.ranging_radio.fault = [&](u32 command) {
    updates += command == kUpdateGeneralizedSession;
    return soc::RangingRadio::Fault::none;
  };
  ServiceRequest request = general(3);
  request.kind = request.has_updates = 1;
  EXPECT_EQ(ranging.request(request), IoStatus::ok);
  EXPECT_EQ(ranging.start(3, 0), IoStatus::ok);
  for (const u32 expected : {0, 1, 1}) {  // the first advertisement starts the session
    EXPECT_EQ(ranging.simulate_advertisement(false, 9, kGeneral), IoStatus::ok);
    run(50);
    EXPECT_EQ(updates, expected);
  }
  const u32 header = radio_message(kRadioEvent, kGeneralizedSessionUpdated);
  receive_from_radio(header);
  EXPECT_EQ(ranging.simulate_advertisement(false, 9, kGeneral), IoStatus::ok);
  run(50);
  EXPECT_EQ(updates, 2u);
  EXPECT_TRUE(ranging.errors.empty());
}

TEST_F(RangingTest, OnlyGeneralizedSessionsHaveASubrate) {
  run(31'000);  // this test reads the log, which the hub only sends after 30 s
  EXPECT_EQ(ranging.request(3, Ranging::kFiraSessionKind), IoStatus::ok);
  EXPECT_EQ(ranging.service().command(kUpdateSubrate, bytes_of(SubrateRequest{3, 1})).status,
            IoStatus::not_found);
  machine.log.request_new_lines();
  run(1);
  EXPECT_TRUE(machine.log.has_line("UpdSubrate|No job matches ticket id: 3"));
}

TEST_F(RangingTest, AdvertisementResumesAJobAfterTheRadioHasRestarted) {
  EXPECT_EQ(ranging.request(general(3)), IoStatus::ok);
  for (const std::vector<Event>& expected :
       {std::vector<Event>{{3, RhuneJobEvent::started, 2}, {3, RhuneJobEvent::ranging, 1}},
        std::vector<Event>{{3, RhuneJobEvent::ranging, 1}}}) {
    EXPECT_EQ(ranging.start(3, 0), IoStatus::ok);
    EXPECT_EQ(ranging.simulate_advertisement(false, 9, kGeneral), IoStatus::ok);
    run(150);
    EXPECT_EQ(events(), expected);
    machine.board.ranging_radio.reset();
    run(1);
    ranging.open();
    run(50);
  }
}

TEST_F(RangingTest, AJobContinuesByItselfAfterARestartOfTheRadio) {
  EXPECT_EQ(ranging.request(general(3)), IoStatus::ok);
  EXPECT_EQ(ranging.start(3, 0), IoStatus::ok);
  for (u32 i = 0; i < 2; ++i) {
    EXPECT_EQ(ranging.simulate_advertisement(false, 9, kGeneral), IoStatus::ok);
    run(50);
    EXPECT_EQ(machine.board.ranging_radio.session_count(), 1u);
    machine.board.ranging_radio.reset();
    run(1);
    ranging.open();
    run(30);
  }
}

// The other device does not answer. The host is not notified that the session restarts.
TEST_F(RangingTest, AnNDSessionRestartsAfterFiveMissedCycles) {
  const soc::RangingRadio& radio = machine.board.ranging_radio;
  range_after_advertisement(general(3, {0, kGeneralizedNDSession, kEnableGeneralizedNDRanging}));
  events();
  const struct {
    u32 header = radio_message(kRadioEvent, kMSFComplete);
    u16 status = kRadioNoSignal, session = 0;
  } missed_cycle;
  for (const u32 sessions : {1, 1, 1, 1, 0}) {
    receive_from_radio(missed_cycle);
    run(1);
    EXPECT_EQ(radio.session_count(), sessions);
  }
  EXPECT_EQ(ranging.simulate_advertisement(false, 9, kGeneral), IoStatus::ok);
  run(150);
  EXPECT_EQ(radio.session_count(), 1u);
  EXPECT_EQ(events(), (std::vector<Event>{{3, RhuneJobEvent::ranging, 1}}));
}

// A session has to start again when this device's address changes and when the radio restarts.
TEST_F(RangingTest, ReportsTheEndOfASessionThatCannotContinue) {
  soc::RangingRadio& radio = machine.board.ranging_radio;
  const auto advertise = [&](u64 own_address) {
    EXPECT_EQ(ranging.simulate_advertisement(false, own_address, kGeneral), IoStatus::ok);
    run(150);
  };
  EXPECT_EQ(ranging.request(general(3)), IoStatus::ok);
  EXPECT_EQ(ranging.start(3, 0), IoStatus::ok);
  for (const bool radio_restarts : {false, true}) {
    radio.refuses_with = 0;
    advertise(9);
    events();
    if (radio_restarts) {
      radio.reset();
      run(1);
      ranging.open();
      run(50);
    } else {
      advertise(10);
    }
    radio.refuses_with = 5;
    advertise(10);
    EXPECT_EQ(events(), (std::vector<Event>{{3, RhuneJobEvent::ended, RhuneJobEvent::completed}}))
        << radio_restarts;
  }
}

// After the restart, the host stops the job, or the session continues until the other device is out of range. In both
// cases, there is no end to report when the radio refuses the next session.
TEST_F(RangingTest, ForgetsTheEndOfARestartedSession) {
  soc::RangingRadio& radio = machine.board.ranging_radio;
  const auto advertise = [&](u64 own_address) {
    EXPECT_EQ(ranging.simulate_advertisement(false, own_address, kGeneral), IoStatus::ok);
    run(50);
  };
  EXPECT_EQ(ranging.request(general(3)), IoStatus::ok);
  EXPECT_EQ(ranging.start(3, 0), IoStatus::ok);
  for (const bool is_stopped : {true, false}) {
    radio.refuses_with = 0;
    advertise(9);
    advertise(10);  // this device's address has changed, so the session has to start again
    EXPECT_EQ(radio.session_count(), 0u);
    if (is_stopped) {
      EXPECT_EQ(ranging.stop(3), IoStatus::ok);
      EXPECT_EQ(ranging.start(3, 0), IoStatus::ok);
    } else {
      advertise(10);
      receive_from_radio(RangeCompleteEvent{.session = 0, .reason = kRadioSyncTimeout});
    }
    events();
    radio.refuses_with = 5;
    advertise(10);
    EXPECT_EQ(events(), (std::vector<Event>{{3, RhuneJobEvent::started, 2}})) << is_stopped;
  }
}

TEST_F(RangingTest, ReportsUnexpectedMessagesOfTheRadio) {
  constexpr s64 kNotFound = static_cast<s32>(IoStatus::not_found);
  const struct {
    RadioMessageType type;
    u32 id;
    RangingStatus status;
    RangingErrorDetail detail;
    s64 argument;
  } cases[] = {
      {kRadioResponse, kDisableRanging, RangingStatus::radio_response_error, RangingErrorDetail::not_found,
       0},
      {kRadioResponse, kUpdateGeneralizedSession, RangingStatus::radio_response_error,
       RangingErrorDetail::not_found, 0},
      {kRadioResponse, 0x3FF, RangingStatus::radio_response_error, RangingErrorDetail::none, 0},
      {kRadioEvent, kRangeResult, RangingStatus::radio_event_error, RangingErrorDetail::none, kNotFound},
      {kRadioEvent, kResponderBlockComplete, RangingStatus::radio_event_error, RangingErrorDetail::none,
       kNotFound},
  };
  for (const auto& [type, id, status, detail, argument] : cases) {
    const struct {
      u32 header;
      u16 status, session;
    } message{radio_message(type, id), kRadioOk, 40};
    ranging.errors.clear();
    receive_from_radio(message, type == kRadioEvent);
    run(1);
    ASSERT_EQ(ranging.errors.size(), 1u) << id;
    const RhuneErrorRecord error = ranging.errors[0];
    EXPECT_EQ(error.status, status) << id;
    EXPECT_EQ(error.detail, detail) << id;
    EXPECT_EQ(error.arguments[0], id);
    EXPECT_EQ(error.arguments[1], argument) << id;
  }
}

// Counts the instructions that the hub executes for each measurement, without those that it also executes when idle.
TEST_F(RangingTest, AMeasurementTakesFewInstructions) {
  const auto cost = [&] {
    const soc::Time before = machine.chip.core.busy();
    run(2'000);
    return machine.chip.core.busy() - before;
  };
  EXPECT_EQ(ranging.request(1), IoStatus::ok);
  run(1'000);
  const soc::Time idle = cost();
  EXPECT_EQ(ranging.start(1, 0), IoStatus::ok);
  run(10);
  ranging.ranges.clear();
  const soc::Time ranging_cost = cost();
  ASSERT_EQ(ranging.ranges.size(), 20u);
  EXPECT_LT(ranging_cost - idle, ranging.ranges.size() * 15'000);
}

struct WithBaseband : host::HubMachine {
  WithBaseband() {
    session.image.patches().set('bbOn', 1);
    board.baseband.switch_on();
    session.boot();
  }
};

TEST(RangingCoexistence, TheBasebandIsNotifiedOfEachJob) {
  WithBaseband machine;
  std::vector<u32> requests;  // the hub's requests that the baseband keep a channel free
  machine.board.baseband.on_frame = [&](u8 type, const soc::Baseband::Payload& payload) {
    if (type != kBasebandCoexistence) return;
    requests.push_back(Reader(std::as_bytes(std::span(payload))).read<u32>());
    machine.board.baseband.send_packet(type, {'b', 1, 0, 0});
  };
  Ranging ranging(machine);
  EXPECT_EQ(ranging.service().set(kRhuneCoexAllowed, u32{1}), IoStatus::ok);
  EXPECT_EQ(ranging.request(1), IoStatus::ok);
  machine.session.run_for(10 * soc::kMillisecond);
  EXPECT_EQ(ranging.cancel(1), IoStatus::ok);
  machine.session.run_for(10 * soc::kMillisecond);
  constexpr u32 kIsOn = 1 << 15, kChannel5 = 1 << 20, kPc = 1 << 8;
  EXPECT_EQ(requests, (std::vector<u32>{'a' | kPc | kIsOn | kChannel5, 'a' | kPc | kChannel5}));

  // If all jobs end together, there are more messages to the baseband than its service can queue. The hub must send the
  // rest later.
  for (const bool at_once : {false, true}) {
    for (u16 ticket = 1; ticket <= 4; ++ticket) EXPECT_EQ(ranging.request(ticket), IoStatus::ok);
    machine.session.run_for(10 * soc::kMillisecond);
    EXPECT_TRUE(requests.back() & kIsOn);
    if (at_once)
      EXPECT_EQ(ranging.reset(), IoStatus::ok);
    else
      for (u16 ticket = 1; ticket <= 4; ++ticket) EXPECT_EQ(ranging.cancel(ticket), IoStatus::ok);
    machine.session.run_for(10 * soc::kMillisecond);
    EXPECT_FALSE(requests.back() & kIsOn) << at_once;
  }
}

// The baseband does not answer while a job begins or ends. It must still get the hub's last request, or it would keep a
// channel free without need, or use it during ranging.
TEST(RangingCoexistence, TheBasebandGetsTheLastRequestWhenItAnswersAgain) {
  constexpr u32 kIsOn = 1 << 15;
  WithBaseband machine;
  soc::Baseband& baseband = machine.board.baseband;
  const auto run = [&](u64 milliseconds) { machine.session.run_for(milliseconds * soc::kMillisecond); };
  u32 last_request = 0;
  baseband.on_frame = [&](u8 type, const soc::Baseband::Payload& payload) {
    if (type == kBasebandCoexistence) last_request = Reader(std::as_bytes(std::span(payload))).read<u32>();
  };
  Ranging ranging(machine);
  EXPECT_EQ(ranging.service().set(kRhuneCoexAllowed, u32{1}), IoStatus::ok);
  run(100);
  for (const bool begins : {true, false}) {
    baseband.is_silent = true;
    EXPECT_EQ(begins ? ranging.request(1) : ranging.cancel(1), IoStatus::ok);
    run(100);
    baseband.is_silent = false;
    baseband.send_packet(kBasebandProbeAnswer, {});
    run(100);
    EXPECT_EQ((last_request & kIsOn) != 0, begins);
  }
}
}  // namespace
