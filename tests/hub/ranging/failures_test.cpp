// needs: images/hubfw
// Ranging with a radio whose answers are late, lost, corrupted, refused or duplicated. Afterwards the radio must be in
// the state that the host has requested last.
#include <map>
#include <random>

#include "hub/ranging/link/transport.h"
#include "tests/hub/ranging/ranging.h"

namespace {
using Fault = soc::RangingRadio::Fault;

// Commands to the radio.
constexpr u32 kStop = 0x03, kSleep = 0x06, kStartPeer = 0x10, kUpdateShared = 0x14, kStartFira = 0x40;

struct RangingFailures : RangingTest {
  void inject_fault(u32 command, Fault fault) {  // affects only the next such command
    radio.fault = [=, left = 1](u32 requested) mutable {
      return requested == command && left-- > 0 ? fault : Fault::none;
    };
  }
  bool has_reported(RangingStatus status) const {
    return std::ranges::any_of(ranging.errors, [=](auto& error) { return error.status == status; });
  }
  // Lets the host itself send a command to the radio. All other commands come from the hub's supervisor.
  IoStatus send_hello() {
    const u8 request[] = {0, 1, 0, 0, 8, 0, 0x40, 0, 0, 0, 0, 0, 0};
    return machine.driver.service("rhune").command(0x28, std::as_bytes(std::span(request))).status;
  }
  IoStatus start_with_connection(u16 ticket) {
    return ranging.service()
        .command(kTriggerRangingStart, bytes_of(RangingTrigger{.ticket = ticket, .on_connection_event = 1}))
        .status;
  }

  soc::RangingRadio& radio = machine.board.ranging_radio;
};

TEST_F(RangingFailures, ResetOfRangingEndsSessionsThatTheRadioDidNotConfirm) {
  for (const Fault fault : {Fault::corrupted, Fault::lost}) {
    inject_fault(kStartPeer, fault);
    EXPECT_EQ(ranging.request(1, Ranging::kPeerToPeerSessionKind), IoStatus::ok);
    EXPECT_EQ(ranging.start(1, 0), IoStatus::ok);
    run(600);
    EXPECT_EQ(radio.session_count(), 1u);
    EXPECT_EQ(ranging.reset(), IoStatus::ok);
    run(20);
    EXPECT_EQ(radio.session_count(), 0u);
  }
  EXPECT_EQ(ranging.resets, 2u);
}

TEST_F(RangingFailures, CommandsAreSentLaterIfTheQueueToTheRadioIsFull) {
  range(1);
  radio.is_silent = true;
  while (send_hello() == IoStatus::ok) {
  }
  ranging.errors.clear();
  EXPECT_EQ(ranging.cancel(1), IoStatus::ok);
  run(150);
  EXPECT_TRUE(ranging.errors.empty());
  radio.is_silent = false;
  run(1'600);
  EXPECT_EQ(radio.session_count(), 0u);
}

TEST_F(RangingFailures, SessionStartsDespiteALateRadioAnswer) {
  inject_fault(kStartFira, Fault::late);
  range(1);
  run(600);
  EXPECT_TRUE(has_reported(RangingStatus::radio_not_responding));
  range(2);
  EXPECT_EQ(radio.session_count(), 2u);
  EXPECT_EQ(ranging.stop(1), IoStatus::ok);
  EXPECT_EQ(ranging.cancel(2), IoStatus::ok);
  run(10);
  EXPECT_EQ(radio.session_count(), 0u);
}

TEST_F(RangingFailures, ASessionCanEndBeforeTheRadioAnswersItsStart) {
  inject_fault(kStartPeer, Fault::late);
  EXPECT_EQ(ranging.request(1, Ranging::kPeerToPeerSessionKind), IoStatus::ok);
  EXPECT_EQ(start_with_connection(1), IoStatus::ok);
  connect();
  EXPECT_EQ(radio.session_count(), 1u);
  radio.end_sessions();
  run(600);
  connect();
  EXPECT_EQ(radio.session_count(), 0u);
  EXPECT_EQ(events(), (std::vector<Event>{{1, RhuneJobEvent::started, 0},
                                          {1, RhuneJobEvent::ended, RhuneJobEvent::completed}}));
  EXPECT_EQ(ranging.start(1, 0), IoStatus::ok);
  run(10);
  EXPECT_EQ(radio.session_count(), 1u);
}

// The first session ends before the radio answers its start. The radio refuses the next session.
TEST_F(RangingFailures, ALateAnswerDoesNotConfirmTheNextSession) {
  inject_fault(kStartPeer, Fault::late);
  EXPECT_EQ(ranging.request(1, Ranging::kPeerToPeerSessionKind), IoStatus::ok);
  EXPECT_EQ(ranging.start(1, 0), IoStatus::ok);
  run(10);
  radio.end_sessions();
  run(10);
  radio.refuses_with = 5;
  EXPECT_EQ(ranging.start(1, 0), IoStatus::ok);
  run(600);
  radio.refuses_with = 0;
  EXPECT_EQ(ranging.start(1, 0), IoStatus::ok);
  run(10);
  EXPECT_EQ(radio.session_count(), 1u);
}

// The radio refuses to start a session again until its last cycle is complete. This cycle fails.
TEST_F(RangingFailures, TheEndOfASessionIsReportedDespiteALateRefusalToRestartIt) {
  radio.end_delay = 200 * soc::kMillisecond;
  radio.lateness = 90 * soc::kMillisecond;
  EXPECT_EQ(ranging.request(1, Ranging::kPeerToPeerSessionKind), IoStatus::ok);
  EXPECT_EQ(ranging.start(1, 0), IoStatus::ok);
  run(50);
  EXPECT_EQ(ranging.stop(1), IoStatus::ok);
  run(5);
  inject_fault(kStartPeer, Fault::late);
  EXPECT_EQ(ranging.start(1, 0), IoStatus::ok);
  run(5);
  events();
  receive_from_radio(RangeCompleteEvent{.session = 0, .reason = kRadioSyncTimeout});
  run(100);
  EXPECT_EQ(events(), (std::vector<Event>{{1, RhuneJobEvent::ended, RhuneJobEvent::sync_timeout}}));
}

// The responder's only session ends while another one is starting, which the radio then refuses.
TEST_F(RangingFailures, TheEndOfTheLastSessionIsReportedAfterARefusal) {
  allow({5, 6});
  EXPECT_EQ(ranging.request(Ranging::responder_request(1, Ranging::kSharedKeySessionKind)), IoStatus::ok);
  EXPECT_EQ(ranging.simulate_advertisement(true, 5, kSharing), IoStatus::ok);
  run(50);
  radio.lateness = 50 * soc::kMillisecond;
  radio.refuses_with = 5;
  inject_fault(kEnablePointToShareRanging, Fault::late);
  EXPECT_EQ(ranging.simulate_advertisement(true, 6, kSharing), IoStatus::ok);
  run(5);
  radio.end_sessions();
  events();
  run(100);
  EXPECT_EQ(events(), (std::vector<Event>{{1, RhuneJobEvent::ended, RhuneJobEvent::completed}}));
  EXPECT_EQ(ranging.simulate_advertisement(true, 6, kSharing), IoStatus::ok);
  run(100);
  EXPECT_EQ(events(), (std::vector<Event>{{1, RhuneJobEvent::started, 2}})) << "there is no end to report";
}

// The second start waits until the radio has answered the first one. Since the radio is silent, the host resets the
// communication with it, so the second start is never sent. Later, the radio refuses a third session.
TEST_F(RangingFailures, TheEndOfTheLastSessionIsReportedAfterALostStart) {
  const auto advertise = [&](u64 peer) {
    EXPECT_EQ(ranging.simulate_advertisement(true, peer, kSharing), IoStatus::ok);
    run(5);
  };
  const Event end{1, RhuneJobEvent::ended, RhuneJobEvent::completed};
  allow({5, 6, 7});
  EXPECT_EQ(ranging.request(Ranging::responder_request(1, Ranging::kSharedKeySessionKind)), IoStatus::ok);
  radio.is_silent = true;
  advertise(5);
  advertise(6);
  EXPECT_EQ(ranging.service().set(kUwbCommsRoute, u8{true}), IoStatus::ok);
  radio.is_silent = false;
  events();
  run(600);
  EXPECT_EQ(radio.session_count(), 0u);
  EXPECT_EQ(events(), std::vector{end});

  advertise(5);
  radio.lateness = 50 * soc::kMillisecond;
  radio.refuses_with = 5;
  inject_fault(kEnablePointToShareRanging, Fault::late);
  advertise(7);
  radio.end_sessions();
  events();
  run(100);
  EXPECT_EQ(events(), std::vector{end});
}

// One of the responder's two sessions has ended when the radio refuses another one.
TEST_F(RangingFailures, ARefusalIsNotReportedAsTheEndOfOtherSessions) {
  allow({5, 6, 7});
  EXPECT_EQ(ranging.request(Ranging::responder_request(1, Ranging::kSharedKeySessionKind)), IoStatus::ok);
  for (const u64 peer : {5, 6}) {
    EXPECT_EQ(ranging.simulate_advertisement(true, peer, kSharing), IoStatus::ok);
    run(50);
  }
  receive_from_radio(RangeCompleteEvent{.session = 0, .reason = kRadioCompleted});
  events();
  radio.refuses_with = 5;
  EXPECT_EQ(ranging.simulate_advertisement(true, 7, kSharing), IoStatus::ok);
  run(10);
  EXPECT_EQ(events(), (std::vector<Event>{{1, RhuneJobEvent::started, 2}}));
}

// The radio can send a measurement just before it receives the command to stop.
TEST_F(RangingFailures, AMeasurementDuringAStopIsNotReportedAsANewStart) {
  EXPECT_EQ(ranging.request(1, Ranging::kSharedKeySessionKind), IoStatus::ok);
  EXPECT_EQ(ranging.simulate_advertisement(false, 9, kSharing), IoStatus::ok);
  run(50);
  events();
  radio.completes_cycle = true;
  inject_fault(kStop, Fault::late);
  EXPECT_EQ(ranging.stop(1), IoStatus::ok);
  run(50);
  EXPECT_EQ(events(), (std::vector<Event>{{1, RhuneJobEvent::stopped, 0},
                                          {1, RhuneJobEvent::ended, RhuneJobEvent::completed}}));
}

TEST_F(RangingFailures, ARefusedStopIsRepeated) {
  for (const bool is_cancelled : {false, true}) {
    range(1);
    inject_fault(kStop, Fault::refused);
    EXPECT_EQ(ranging.stop(1), IoStatus::ok);
    run(5);
    EXPECT_EQ(radio.session_count(), 1u);
    if (is_cancelled) {
      EXPECT_EQ(ranging.cancel(1), IoStatus::ok);
    }
    run(110);
    EXPECT_EQ(radio.session_count(), 0u);
  }

  allow({5});
  EXPECT_EQ(ranging.request(Ranging::responder_request(2, Ranging::kSharedKeySessionKind)), IoStatus::ok);
  EXPECT_EQ(ranging.simulate_advertisement(true, 5, kSharing), IoStatus::ok);
  run(50);
  inject_fault(kStop, Fault::refused);
  EXPECT_EQ(ranging.stop(2), IoStatus::ok);
  run(110);
  EXPECT_EQ(radio.session_count(), 0u);
}

// A session has ended by itself, but the radio's report is lost. The radio then refuses to stop the session.
TEST_F(RangingFailures, AJobCanBeStartedAgainAfterALostEnd) {
  for (const auto& kind :
       {Ranging::kFiraSessionKind, Ranging::kPeerToPeerSessionKind, Ranging::kKeyBasedSessionKind,
        Ranging::kSharedKeySessionKind, Ranging::kGeneralizedSessionKind}) {
    const bool is_general = kind.kind == Ranging::kGeneralizedSessionKind.kind;
    EXPECT_EQ(ranging.request(is_general ? general(1) : Ranging::initiator_request(1, kind)), IoStatus::ok);
    for (int i = 0; i < 2; ++i) {
      ignore(ranging.start(1, 1));
      EXPECT_EQ(ranging.simulate_advertisement(false, 9, is_general ? kGeneral : kSharing), IoStatus::ok);
      run(50);
      EXPECT_EQ(radio.session_count(), 1u) << int{kind.kind};
      radio.damages = 1;
      radio.end_sessions();
      run(5);
      EXPECT_EQ(ranging.stop(1), IoStatus::ok);
      run(5);
    }
    EXPECT_EQ(ranging.cancel(1), IoStatus::ok);
  }
}

TEST_F(RangingFailures, AnswerToAStopRequestIsNotTakenForAnAnswerToAStartRequest) {
  EXPECT_EQ(ranging.request(1), IoStatus::ok);
  EXPECT_EQ(ranging.start(1, 0), IoStatus::ok);
  const u8 refusal[133] = {0, 0x03, 0x80, 0, 0, 5};  // refuses a stop of session 0
  EXPECT_EQ(ranging.service().command(0x3D, std::as_bytes(std::span(refusal))).status, IoStatus::ok);
  run(10);
  EXPECT_EQ(radio.session_count(), 1u);
  EXPECT_EQ(ranging.stop(1), IoStatus::ok);
  run(10);
  EXPECT_EQ(radio.session_count(), 0u);
}

// If the host starts a job again while the radio is still stopping the job's session, the hub must either refuse this
// or start a new session after the stop.
TEST_F(RangingFailures, AStartDuringAStopTakesEffectAfterwards) {
  EXPECT_EQ(ranging.request(general(3)), IoStatus::ok);
  for (const bool restarts : {false, true, false}) {
    EXPECT_EQ(ranging.start(3, 0), IoStatus::ok);
    EXPECT_EQ(ranging.simulate_advertisement(false, 9, kGeneral), IoStatus::ok);
    run(150);
    EXPECT_EQ(radio.session_count(), 1u);
    events();
    EXPECT_EQ(ranging.stop(3), IoStatus::ok);
    if (restarts) {
      radio.reset();
      run(5);
      ranging.open();
    }
    EXPECT_EQ(ranging.start(3, 0), IoStatus::ok);
    run(50);
    EXPECT_EQ(ranging.simulate_advertisement(false, 9, kGeneral), IoStatus::ok);
    run(150);
    EXPECT_EQ(radio.session_count(), 1u) << restarts;
    EXPECT_EQ(ranging.stop(3), IoStatus::ok);
    run(10);
  }
  range(1);
  EXPECT_EQ(ranging.stop(1), IoStatus::ok);
  const bool is_started = ranging.start(1, 0) == IoStatus::ok;
  run(10);
  EXPECT_EQ(radio.session_count(), u32{is_started});
}

TEST_F(RangingFailures, FirstMeasurementIsOnTimeAfterARadioOutage) {
  EXPECT_EQ(ranging.request(1), IoStatus::ok);
  radio.is_silent = true;
  run(6'000);
  radio.is_silent = false;
  run(1'100);
  const u64 requested = machine.chip.core.now() / soc::kMicrosecond;
  EXPECT_EQ(ranging.start(1, 100'000), IoStatus::ok);
  run(150);
  ASSERT_FALSE(ranging.ranges.empty());
  EXPECT_NEAR(static_cast<double>(ranging.ranges[0].time - requested), 100'000, 20);
}

// Each attempt to synchronise the clocks keeps the hub awake for 15 ms.
TEST_F(RangingFailures, ClocksAreSynchronisedOnlyWhileTheRadioIsOn) {
  radio.reset();
  run(5);
  EXPECT_EQ(ranging.request(1), IoStatus::ok);
  run(5'000);
  EXPECT_FALSE(has_reported(RangingStatus::time_sync_not_responding));
  ranging.others.clear();
  ranging.open();
  run(50);
  ASSERT_FALSE(ranging.others.empty());
  EXPECT_EQ(ranging.others[0].kind, HostReportKind::clocks);
  EXPECT_EQ(ranging.others[0].payload[0], 1);
}

TEST_F(RangingFailures, TheHostIsToldWhyTheRadioRefusesASession) {
  radio.refuses_with = kRadioTooLate;
  range(1);
  ASSERT_EQ(ranging.errors.size(), 1u);
  EXPECT_EQ(ranging.errors[0].status, RangingStatus::radio_response_error);
  EXPECT_EQ(ranging.errors[0].arguments[1], kRadioTooLate);
}

TEST_F(RangingFailures, AFailedJobCanBeStartedAgain) {
  constexpr u16 kUnknown = 37;
  for (const auto& kind :
       {Ranging::kFiraSessionKind, Ranging::kPeerToPeerSessionKind, Ranging::kKeyBasedSessionKind}) {
    EXPECT_EQ(ranging.request(1, kind), IoStatus::ok);
    for (const u16 status : {u16{5}, kUnknown}) {
      radio.refuses_with = status;
      EXPECT_EQ(ranging.start(1, 1), IoStatus::ok);
      run(10);
      radio.refuses_with = 0;
    }
    radio.is_silent = true;  // after this silence, the host resets the communication with the radio
    EXPECT_EQ(ranging.start(1, 1), IoStatus::ok);
    run(10);
    radio.is_silent = false;
    EXPECT_EQ(ranging.service().set(kUwbCommsRoute, u8{true}), IoStatus::ok);
    run(600);
    EXPECT_EQ(radio.session_count(), 0u) << int{kind.kind};
    EXPECT_EQ(ranging.start(1, 1), IoStatus::ok) << int{kind.kind};
    run(10);
    EXPECT_EQ(radio.session_count(), 1u) << int{kind.kind};
    EXPECT_EQ(ranging.cancel(1), IoStatus::ok);
    run(10);
  }
}

TEST_F(RangingFailures, JobsRefusedByTheRadioAreStartedAgain) {
  for (const u16 ticket : {1, 2}) {
    EXPECT_EQ(ranging.request(ticket, Ranging::kPeerToPeerSessionKind), IoStatus::ok);
    EXPECT_EQ(start_with_connection(ticket), IoStatus::ok);
  }
  radio.refuses_with = 5;
  connect();
  radio.refuses_with = 0;
  for (const u32 sessions : {1, 2, 2}) {
    connect();
    EXPECT_EQ(radio.session_count(), sessions);
  }
}

TEST_F(RangingFailures, RefusedSessionUpdateIsRetriedAtTheNextAdvertisement) {
  EXPECT_EQ(ranging.request(2, Ranging::kSharedKeySessionKind), IoStatus::ok);
  const auto advertise = [&] {
    EXPECT_EQ(ranging.simulate_advertisement(false, 9, kSharing), IoStatus::ok);
    run(30);
  };
  advertise();
  inject_fault(kUpdateShared, Fault::refused);
  advertise();
  EXPECT_EQ(radio.updates, 0u);
  advertise();
  EXPECT_EQ(radio.updates, 1u);
  advertise();
  EXPECT_EQ(radio.updates, 1u) << "one at a time";
  radio.reset();
  run(1);
  ranging.open();
  run(50);
  advertise();
  advertise();
  EXPECT_EQ(radio.updates, 2u);
}

// The radio's reports about updates can be late or lost.
TEST_F(RangingFailures, MissingReportsAboutUpdatesDoNotPreventFurtherUpdates) {
  u32 updates = 0;
  radio.fault = [&](u32 command) {
    updates += command == kUpdateShared || command == kUpdateGeneralizedSession;
    return Fault::none;
  };
  ServiceRequest request = general(1);
  request.kind = request.has_updates = 1;
  EXPECT_EQ(ranging.request(request), IoStatus::ok);
  EXPECT_EQ(ranging.start(1, 0), IoStatus::ok);
  EXPECT_EQ(ranging.request(2, Ranging::kSharedKeySessionKind), IoStatus::ok);
  for (const u32 expected : {0, 2, 4}) {  // the first advertisements start the sessions
    for (const u8 type : {kGeneral, kSharing})
      EXPECT_EQ(ranging.simulate_advertisement(false, 9, type), IoStatus::ok);
    run(1'100);
    EXPECT_EQ(updates, expected);
  }
}

// The radio's report about the first change is lost, so the host repeats its request and then selects the full rate.
TEST_F(RangingFailures, TheMeasurementRateCanBeChangedAfterALostReport) {
  const auto request_rate = [&](u8 subrate) {
    set_subrate(3, subrate);
    run(5);
  };
  range_after_advertisement(general(3));
  request_rate(1);
  radio.damages = 1;
  run(1'200);
  ranging.others.clear();
  request_rate(1);
  ASSERT_EQ(ranging.others.size(), 1u);
  EXPECT_EQ(ranging.others[0].payload[4], 1) << "the current subrate";
  request_rate(0);
  run(300);
  ranging.ranges.clear();
  run(1'000);
  EXPECT_EQ(ranging.ranges.size(), 10u);
}

TEST_F(RangingFailures, TheRadioMaySleepAfterTheLastJobDespiteLostAnswers) {
  EXPECT_EQ(ranging.service().set(kAllowN7Sleep, u8{1}), IoStatus::ok);
  range(1);
  EXPECT_FALSE(radio.may_sleep);
  radio.is_silent = true;
  EXPECT_EQ(ranging.stop(1), IoStatus::ok);
  run(5);
  EXPECT_EQ(ranging.cancel(1), IoStatus::ok);
  run(600);
  radio.is_silent = false;
  EXPECT_FALSE(radio.may_sleep);
  EXPECT_EQ(ranging.reset(), IoStatus::ok);
  run(20);
  EXPECT_TRUE(radio.may_sleep);
  range(1);
  radio.reset();
  run(1);
  ranging.open();
  run(10);
  EXPECT_FALSE(radio.may_sleep) << "there is still a job";
}

// The radio refuses to sleep until the session's last cycle is complete. Its report about this end can be lost.
TEST_F(RangingFailures, TheRadioMaySleepAfterTheLastSessionDespiteARefusal) {
  EXPECT_EQ(ranging.service().set(kAllowN7Sleep, u8{1}), IoStatus::ok);
  radio.end_delay = 80 * soc::kMillisecond;
  for (const bool is_end_lost : {false, true}) {
    range(1);
    EXPECT_EQ(ranging.cancel(1), IoStatus::ok);
    run(50);
    EXPECT_FALSE(radio.may_sleep);
    radio.damages = is_end_lost;
    run(is_end_lost ? 1'100 : 50);
    EXPECT_TRUE(radio.may_sleep);
  }
}

TEST_F(RangingFailures, APermanentRefusalToSleepIsReportedOnce) {
  EXPECT_EQ(ranging.service().set(kAllowN7Sleep, u8{1}), IoStatus::ok);
  EXPECT_EQ(ranging.request(1), IoStatus::ok);
  run(5);
  radio.fault = [](u32 command) { return command == kSleep ? Fault::refused : Fault::none; };
  EXPECT_EQ(ranging.cancel(1), IoStatus::ok);
  run(5'000);
  EXPECT_EQ(ranging.errors.size(), 1u);
}

TEST_F(RangingFailures, TheRadioMaySleepOnlyWithoutJobs) {
  const auto allow_sleep = [&](bool on) {
    EXPECT_EQ(ranging.service().set(kAllowN7Sleep, u8{on}), IoStatus::ok);
    run(5);
  };
  range(1);
  allow_sleep(true);
  EXPECT_FALSE(radio.may_sleep);
  allow_sleep(false);
  EXPECT_EQ(ranging.cancel(1), IoStatus::ok);
  allow_sleep(true);
  EXPECT_TRUE(radio.may_sleep);
}

TEST_F(RangingFailures, AWakingHostIsNotifiedOfASilentRadio) {
  EXPECT_EQ(ranging.request(1, Ranging::kPeerToPeerSessionKind, true), IoStatus::ok);
  radio.is_silent = true;
  EXPECT_EQ(ranging.start(1, 0), IoStatus::ok);
  machine.driver.stop();
  run(600);
  ranging.errors.clear();
  machine.driver.start();
  run(10);
  EXPECT_TRUE(has_reported(RangingStatus::radio_not_responding));
}

TEST_F(RangingFailures, TheActivityReportListsAllJobs) {
  const Ranging::SessionKind* const kinds[] = {&Ranging::kPeerToPeerSessionKind, &Ranging::kFiraSessionKind,
                                               &Ranging::kKeyBasedSessionKind,
                                               &Ranging::kGeneralizedSessionKind};
  for (u16 ticket = 0; ticket < 4; ++ticket) EXPECT_EQ(ranging.request(ticket, *kinds[ticket]), IoStatus::ok);
  ranging.others.clear();
  EXPECT_EQ(ranging.service().command(kSendActivityReport).status, IoStatus::ok);
  run(1);
  ASSERT_EQ(ranging.others.size(), 1u);
  const auto activity = ranging.others[0].as<RangingActivityReport>();
  ASSERT_EQ(activity.count, 4u);
  for (u32 i = 0; i < 4; ++i) EXPECT_EQ(activity.entries[i] & 0xFFFF, 3 - i);
}

TEST_F(RangingFailures, EndOfAMeasurementPeriodIsReportedToTheHost) {
  ServiceRequest request = Ranging::initiator_request(1, Ranging::kFiraSessionKind);
  for (const u32 antenna : {63, 64}) reinterpret_cast<u8*>(&request)[antenna] = 3;
  EXPECT_EQ(ranging.request(request), IoStatus::ok);
  EXPECT_EQ(ranging.start(1, 0), IoStatus::ok);
  run(10);
  ranging.others.clear();
  u8 event[133] = {1, 0x54, 0xC0, 0, 0, 0, 0, 0, 0, 24};  // event of session 0
  EXPECT_EQ(ranging.service().command(0x3D, std::as_bytes(std::span(event))).status, IoStatus::ok);
  run(1);
  ASSERT_EQ(ranging.others.size(), 1u);
  EXPECT_EQ(ranging.others[0].kind, HostReportKind::block_complete);
}

// Random test with jobs of all kinds, a host that keeps changing its requests, and a radio that fails in one of four
// answers. Tickets 8 and 9 belong to jobs of the kind kSharedKeySessionKind. These jobs need no start command: as long
// as they exist, they measure distances after each advertisement.
struct RandomRangingRequests : RangingFailures {
  static constexpr u16 kTickets = 10, kInitiator = 8, kResponder = 9;

  u32 draw(u32 choices) { return static_cast<u32>(random() % choices); }

  IoStatus request(u16 ticket) {
    const Ranging::SessionKind* const kinds[] = {
        &Ranging::kFiraSessionKind,        &Ranging::kFiraSessionKind,
        &Ranging::kPeerToPeerSessionKind,  &Ranging::kPeerToPeerSessionKind,
        &Ranging::kKeyBasedSessionKind,    &Ranging::kKeyBasedSessionKind,
        &Ranging::kGeneralizedSessionKind, &Ranging::kGeneralizedSessionKind,
        &Ranging::kSharedKeySessionKind,   &Ranging::kSharedKeySessionKind};
    ServiceRequest request = ticket == kResponder ? Ranging::responder_request(ticket, *kinds[ticket])
                                                  : Ranging::initiator_request(ticket, *kinds[ticket]);
    request.has_advertisement_trigger = 1;
    request.packet_type = kGeneral;
    request.range_enable[12] = static_cast<u8>(ticket);  // identifies the radio's sessions in this test
    return ranging.request(request);
  }
  void reset() {
    EXPECT_EQ(ranging.reset(), IoStatus::ok);
    jobs.clear();
  }
  void sleep() {
    machine.driver.stop();
    run(draw(700));
    machine.driver.start();
    jobs.clear();
  }
  void change_request() {
    const u16 ticket = static_cast<u16>(draw(kTickets));
    const u32 what = draw(4);
    if (!jobs.contains(ticket)) {
      EXPECT_EQ(request(ticket), IoStatus::ok);
      jobs[ticket] = ticket >= kInitiator;
    } else if (what == 0) {
      EXPECT_EQ(ranging.cancel(ticket), IoStatus::ok);
      jobs.erase(ticket);
    } else if (ticket < kInitiator) {
      const IoStatus status = what == 1 ? ranging.stop(ticket) : ranging.start(ticket, 1);
      if (status == IoStatus::ok) jobs[ticket] = what != 1;
    }
  }
  void advertise() {
    EXPECT_EQ(ranging.simulate_advertisement(false, 9, kGeneral), IoStatus::ok);
    EXPECT_EQ(ranging.simulate_advertisement(false, 9, kSharing), IoStatus::ok);
    EXPECT_EQ(ranging.simulate_advertisement(true, 5, kSharing), IoStatus::ok);
  }
  std::multiset<u32> wanted() const {
    std::multiset<u32> wanted;
    for (const auto& [ticket, ranges] : jobs)
      if (ranges) wanted.insert(ticket);
    return wanted;
  }
  void disturb() {
    radio.fault = [this](u32) { return draw(4) ? Fault::none : Fault(1 + draw(5)); };
    radio.lateness = (1 + draw(600)) * soc::kMillisecond;
    ranging.errors.clear();
    for (u32 i = 0; i < 30; ++i) {
      change_request();
      if (!draw(3)) advertise();
      if (!draw(10)) ++radio.damages;  // damages one more packet, even if it answers no command
      machine.session.run_for(draw(3) ? draw(700) * soc::kMicrosecond : draw(100) * soc::kMillisecond);
      if (!draw(60)) reset();
      if (!draw(100)) sleep();
    }
    radio.fault = nullptr;
    radio.damages = 0;
    if (draw(8)) return;
    radio.reset();
    run(5);
    ranging.open();
  }

  std::mt19937 random{33};
  std::map<u16, bool> jobs;  // value: whether the job should be ranging
};

// With a working radio, no request has to be repeated.
TEST_F(RandomRangingRequests, AreExecutedIfAccepted) {
  allow({5});
  for (u32 round = 0; round < 25; ++round) {
    for (u32 i = 0; i < 30; ++i) {
      change_request();
      if (!draw(3)) advertise();
      machine.session.run_for(draw(700) * soc::kMicrosecond);
    }
    run(10);
    for (u32 i = 0; i < 2; ++i) {
      advertise();
      run(10);
    }
    ASSERT_EQ(radio.session_numbers(), wanted()) << "round " << round;
  }
}

// The host starts and stops a job at any moment. Sessions also end by themselves, and the radio answers late. The host's
// last report about the job must be true anyway.
TEST_F(RandomRangingRequests, AreReportedAsTheRadioExecutesThem) {
  for (u32 round = 0; round < 40; ++round) {
    const u16 ticket = static_cast<u16>(draw(kInitiator));
    EXPECT_EQ(request(ticket), IoStatus::ok);
    radio.end_delay = draw(90) * soc::kMillisecond;
    radio.lateness = (1 + draw(90)) * soc::kMillisecond;
    radio.fault = [this](u32) { return draw(3) ? Fault::none : Fault::late; };
    for (u32 i = 0; i < 10; ++i) {
      ignore(draw(2) ? ranging.start(ticket, 1) : ranging.stop(ticket));
      if (draw(2)) advertise();
      if (!draw(8)) radio.end_sessions();
      run(draw(2) ? draw(5) : draw(100));
    }
    run(300);
    radio.fault = nullptr;
    advertise();  // starts the job if it waits for an advertisement
    run(150);
    const std::vector<Event> reported = events();
    const u8 last = reported.empty() ? u8{RhuneJobEvent::destroyed} : reported.back().event;
    ASSERT_EQ(last == RhuneJobEvent::started || last == RhuneJobEvent::ranging, radio.session_count() != 0)
        << "round " << round;
    EXPECT_EQ(ranging.cancel(ticket), IoStatus::ok);
    run(100);
    events();
  }
}

TEST_F(RandomRangingRequests, ToAFailingRadioAreExecutedEventually) {
  allow({5});
  for (u32 round = 0; round < 25; ++round) {
    disturb();
    run(1'200);
    if (has_reported(RangingStatus::radio_not_responding)) reset();
    run(200);
    for (const u32 ticket : radio.session_numbers())
      ASSERT_TRUE(jobs[static_cast<u16>(ticket)]) << ticket << " in round " << round;

    for (auto& [ticket, ranges] : jobs) {
      if (ticket >= kInitiator) continue;
      ranges = draw(2);
      const IoStatus status = ranges ? ranging.start(ticket, 1) : ranging.stop(ticket);
      EXPECT_TRUE(status == IoStatus::ok || radio.session_numbers().contains(ticket) == ranges) << ticket;
    }
    run(10);
    for (u32 i = 0; i < 2; ++i) {
      advertise();
      run(10);
    }
    ASSERT_EQ(radio.session_numbers(), wanted()) << "round " << round;
  }
}
}  // namespace
