// needs: images/hubfw
// Messages between host, hub and radio. The expected bytes are written out here, independent of the types in the
// firmware's headers, so that a mistake in these types is found.
#include <numeric>

#include "tests/hub/ranging/ranging.h"

namespace {
using Words = std::vector<u8>;
using Messages = std::vector<Words>;

Words operator+(Words first, const Words& second) {
  first.insert(first.end(), second.begin(), second.end());
  return first;
}
Words filled(Words words, u64 size, u8 value = 0) {
  words.resize(size, value);
  return words;
}
Words number(u64 value, u32 size) {
  Words words(size);
  std::memcpy(words.data(), &value, size);
  return words;
}
Words text(std::string_view text) { return {text.begin(), text.end()}; }
void put(Words& words, u32 at, const Words& part) { std::ranges::copy(part, words.begin() + at); }

struct RangingMessages : RangingTest {
  RangingMessages() {
    // Monitors everything that the radio receives and sends.
    EXPECT_EQ(set(radio, 224, {1, 0}), IoStatus::ok);
    supervisor.on_report = [this](const host::HubReport& report) {
      said.push_back({reinterpret_cast<const u8*>(report.data.data()),
                      reinterpret_cast<const u8*>(report.data.data()) + report.data.size()});
    };
    radio.reports.clear();
  }

  static IoStatus set(host::HubService& service, u32 key, const Words& value) {
    return service.set(key, std::as_bytes(std::span(value)));
  }
  IoStatus send_command(u32 code, const Words& data = {}) {
    return supervisor.command(code, std::as_bytes(std::span(data))).status;
  }
  // Returns the messages that the radio has received since the last call.
  Messages received_messages() {
    run(5);
    Messages messages;
    for (const host::HubReport& report : std::exchange(radio.reports, {})) {
      constexpr u32 kHead = 3, kPacketHead = 16;
      const auto* const data = reinterpret_cast<const u8*>(report.data.data());
      if (report.type == 233 && data[0] == 1)
        messages.push_back({data + kHead + kPacketHead, data + report.data.size()});
    }
    return messages;
  }
  // Returns the messages that the host has received since the last call.
  Messages reports() {
    run(5);
    return std::exchange(said, {});
  }

  // Returns a request. Its last part is forwarded to the radio, except for the fields that the hub fills in.
  static Words request_of(u8 kind, u8 session_type, u8 command) {
    Words request(133);
    std::iota(request.begin() + 55, request.end(), u8{55});
    request[0] = request[16] = 7;
    request[2] = session_type;
    request[6] = kind;
    put(request, 49, {command, 0x40, 0, 0});
    request[55] = 0;
    return request;
  }

  host::HubService &supervisor = ranging.service(), &radio = machine.driver.service("rhune");
  Messages said;
};

TEST_F(RangingMessages, CommandsAreForwardedToTheRadio) {
  const Words key(32, 0xAB);
  const struct {
    const char* what;
    u32 code;
    Words data, message;
  } cases[] = {
      {"hello", 0x25, {}, filled(Words{0x00, 0x40, 0, 0} + text("BEVRhuneSupervisor"), 36)},
      {"power statistics", 0x26, {}, {0x09, 0x40, 0, 0}},
      {"capabilities", 0x30, {}, {0x53, 0x40, 0, 0}},
      {"a key", 0x31, {7, 0, 0, 0}, {0x51, 0x40, 0, 0, 7, 0, 0, 0}},
      {"another key", 0x32, Words{7, 0, 0, 0} + key, Words{0x52, 0x40, 0, 0, 7, 0, 0, 0} + key},
      {"no key", 0x33, {1, 7, 0, 0, 0}, {0x57, 0x40, 0, 0, 1, 7, 0, 0, 0}},
      {"no keys", 0x33, {0, 7, 0, 0, 0}, {0x57, 0x40, 0, 0, 0}},
      {"the host's own", 0x20, {0x16, 0x40, 0, 0, 1, 2}, {0x16, 0x40, 0, 0, 1, 2}},
      {"a fragment by the host", 0x20, {0x16, 0x40, 1, 0, 1, 2}, {0x16, 0x40, 1, 0, 1, 2}},
      {"low power emission", 0x34, filled(Words(16) + Words{0x24, 0x40, 0, 0, 1, 0, 2, 3, 4, 5}, 52, 6),
       filled({0x24, 0x40, 0, 0, 1, 0, 2, 3, 4, 5}, 36, 6)},
  };
  for (const auto& [what, code, data, message] : cases) {
    EXPECT_EQ(send_command(code, data), IoStatus::ok) << what;
    EXPECT_EQ(received_messages(), Messages{message}) << what;
  }
  EXPECT_EQ(set(supervisor, 211, {1, 2, 3, 4, 5, 6, 0, 0}), IoStatus::ok);
  EXPECT_EQ(received_messages(), (Messages{{0x12, 0x40, 0, 0, 1, 2, 3, 4, 5, 6, 0, 0}}));

  Words longer = filled({0x02, 0x41, 0, 0}, 100, 9);
  EXPECT_EQ(send_command(0x20, longer), IoStatus::ok);
  EXPECT_EQ(received_messages(),
            (Messages{filled({0x02, 0x41, 1, 0}, 48, 9), filled({0x02, 0x41, 3, 0}, 48, 9),
                      filled({0x02, 0x41, 5, 0}, 12, 9)}));
}

TEST_F(RangingMessages, StartAndEndSessionsOfEachType) {
  constexpr u64 kPeer = 0x6655'4433'2211;
  const struct {
    const char* what;
    u8 kind, session_type, command;
    u32 size, start_at, uncertainty_at;  // 0: the field does not exist
    u32 peer_at;
  } cases[] = {{"peer to peer", 100, 17, 0x10, 48, 26, 34, 40},
               {"with a key", 102, 16, 0x50, 48, 40, 0, 0},
               {"standard", 103, 24, 0x40, 74, 62, 70, 0}};
  for (const auto& [what, kind, session_type, command, size, start_at, uncertainty_at, peer_at] : cases) {
    const Words request = request_of(kind, session_type, command);
    EXPECT_EQ(send_command(0x21, request), IoStatus::ok) << what;
    Words trigger = Words{7, 0} + number(1000, 8) + number(0x4433'2211, 4) + Words{1, 0} + number(kPeer, 8);
    EXPECT_EQ(send_command(0x22, filled(trigger, 29)), IoStatus::ok) << what;
    Messages parts = received_messages();
    ASSERT_EQ(parts.size(), size > 48 ? 2u : 1u) << what;
    if (parts.size() == 2) {
      EXPECT_EQ(parts[0][2], 1) << what;
      EXPECT_EQ(parts[1][2], 5) << what;
      parts[0][2] = 0;
      parts[0].insert(parts[0].end(), parts[1].begin() + 4, parts[1].end());
    }
    Words expected(request.begin() + 49, request.begin() + 49 + size);
    put(expected, 4, {0, 0});  // the session's number
    if (uncertainty_at) put(expected, uncertainty_at, number(0x4433'2211, 4));
    if (peer_at) put(expected, peer_at, number(kPeer, 8));
    ASSERT_EQ(parts[0].size(), size) << what;
    // The start time is not compared.
    std::copy_n(parts[0].begin() + start_at, 8, expected.begin() + start_at);
    EXPECT_EQ(parts[0], expected) << what;

    EXPECT_EQ(send_command(0x23, {7, 0}), IoStatus::ok) << what;
    EXPECT_EQ(received_messages(), (Messages{{0x03, 0x40, 0, 0, 0, 0, 0}})) << what;
    EXPECT_EQ(send_command(0x22, filled(trigger, 29)), IoStatus::ok) << what;
    received_messages();
    EXPECT_EQ(send_command(0x24, {7, 0}), IoStatus::ok) << what;
    EXPECT_EQ(received_messages(), (Messages{{0x03, 0x40, 0, 0, 0, 0, 1}})) << what;
  }
}

// The messages belong to the job with ticket 7, whose session has the number 0.
TEST_F(RangingMessages, TheRadiosMessagesAreForwardedToTheHost) {
  EXPECT_EQ(send_command(0x21, request_of(103, 24, 0x40)), IoStatus::ok);
  EXPECT_EQ(send_command(0x22, filled({7, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1}, 29)), IoStatus::ok);
  reports();
  constexpr u8 kResponse = 0, kEvent = 1;
  const Words size = number(128, 8);
  const struct {
    u8 what;
    u16 id;
    u8 kind;
    Words before;
    u32 part;  // how many bytes of the radio's record are forwarded
    Words after;
  } cases[] = {
      {kResponse, 0x8000, 229, {}, 128, {}},
      {kResponse, 0x8009, 233, {}, 92, {}},
      {kResponse, 0x8024, 248, {}, 22, {}},
      {kResponse, 0x8053, 239, {}, 93, {}},
      {kResponse, 0x8052, 240, {3}, 26, {}},
      {kResponse, 0x8057, 240, {4}, 66, {}},
      {kEvent, 0xC204, 227, {7, 0}, 112, {}},
      {kEvent, 0xC205, 228, {}, 128, size},
      {kEvent, 0xC209, 230, {}, 128, size},
      {kEvent, 0xC20E, 234, {7, 0}, 128, {}},
      {kEvent, 0xC20F, 235, {7, 0}, 64, {}},
      {kEvent, 0xC051, 240, {1}, 68, {}},
      {kEvent, 0xC056, 240, {2}, 68, {}},
      {kEvent, 0xC054, 241, {0, 7, 0, 24, 0, 0, 0, 128, 0}, 128, {}},
      {kEvent, 0xC055, 241, {1, 7, 0, 24, 0, 0, 0, 128, 0}, 128, {}},
  };
  for (const auto& [what, id, kind, before, part, after] : cases) {
    Words body(132);
    std::iota(body.begin(), body.end(), u8{0});
    put(body, 0, number(id, 4) + Words{0, 0, 0, 0, 24});  // header, status 0, session 0, session type 24
    EXPECT_EQ(send_command(0x3D, Words{what} + body), IoStatus::ok);
    const Words record = Words(16) + Words(body.begin(), body.begin() + 112);
    const Words expected =
        Words{kind, 0, 0, 0} + before + Words(record.begin(), record.begin() + part) + after;
    EXPECT_EQ(reports(), Messages{filled(expected, 143)}) << std::hex << id;
  }
}

struct GeneralizedRangingMessages : RangingMessages {
  static constexpr u8 kAdvertised = 14;
  void begin(const Words& request) {
    EXPECT_EQ(send_command(0x21, request), IoStatus::ok);
    EXPECT_EQ(send_command(0x22, filled({7, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1}, 29)), IoStatus::ok);
    EXPECT_EQ(ranging.simulate_advertisement(false, 9, kAdvertised), IoStatus::ok);
    received_messages();
    reports();
  }
  void begin() {
    Words request = request_of(0, 22, 0x25);
    put(request, 8, {1, kAdvertised});
    begin(request);
  }
  // Emulates a message of the radio for session 0. Returns the record that the host's reports then contain: 16 zeros,
  // followed by the beginning of the message.
  Words emulate_message(u8 what, u16 id, u8 status, const Words& more) {
    const Words body = filled(number(id, 4) + Words{status, 0, 0, 0, 22} + more, 132);
    EXPECT_EQ(send_command(0x3D, Words{what} + body), IoStatus::ok);
    return filled(Words(16) + Words(body.begin(), body.begin() + 112), 128);
  }
  // Reports the end of a ranging cycle; `interval` is the time until the next cycle, in milliseconds.
  void end_cycle(u16 interval) { emulate_message(1, 0xC206, 0, Words(10) + number(interval, 2)); }
};

// Only generalized jobs (see hub/ranging/jobs/generalized.h) accept a payload and a rate.
TEST_F(GeneralizedRangingMessages, HostCanReduceTheMeasurementRate) {
  const auto report = [](const Words& words) { return Messages{filled(words, 143)}; };
  begin();
  const Words payload = emulate_message(1, 0xC214, 0, {1, 2, 3});
  EXPECT_EQ(reports(), report(Words{238, 0, 0, 0, 7, 0} + payload));

  EXPECT_EQ(send_command(0x2F, {7, 0, 3}), IoStatus::aborted) << "it has measured nothing";
  emulate_message(1, 0xC201, 0, {});
  end_cycle(300);
  EXPECT_EQ(send_command(0x2F, {7, 0, 3}), IoStatus::ok);
  EXPECT_EQ(received_messages(), (Messages{{0x29, 0x40, 0, 0, 0, 0, 3}}));
  EXPECT_EQ(send_command(0x2F, {7, 0, 4}), IoStatus::busy);
  reports();
  const Words changed = emulate_message(1, 0xC029, 0, {0, 0, 3});
  EXPECT_EQ(reports(), report(Words{242, 0, 0, 0, 7, 0, 0x2C, 1, 3, 0, 0, 0, 0, 0} + changed));
  EXPECT_EQ(send_command(0x2F, {7, 0, 3}), IoStatus::ok);
  EXPECT_EQ(received_messages(), Messages{}) << "that is what it has";
  emulate_message(0, 0x8029, 0x42, {});
  EXPECT_EQ(reports(), report({242, 0, 0, 0, 7, 0, 0x2C, 1, 3, 1, 0x42, 0, 0, 0}));

  begin(request_of(103, 24, 0x40));
  for (const u16 id : {0xC214, 0xC029}) {
    emulate_message(1, id, 0, {});
    const Words error =
        Words{225, 0, 0, 0, 6, 0, 0, 0} + number(id & 0x3FFF, 8) + number(0xFFFF'FFFF'E000'02F0, 8);
    const Messages said = reports();
    ASSERT_EQ(said.size(), 1u);
    EXPECT_EQ(Words(said[0].begin(), said[0].begin() + error.size()), error);
  }
}

// The radio does not say which job's update has failed; it can only be a job that has scheduled one.
TEST_F(GeneralizedRangingMessages, HubReportsTheSessionWhoseUpdateFailed) {
  constexpr u8 kResponse = 0, kEvent = 1, kFailure = 5;
  begin();
  emulate_message(kEvent, 0xC213, kFailure, {});
  EXPECT_EQ(reports(), Messages{}) << "no update is scheduled";
  emulate_message(kResponse, 0x8027, 0, {});
  emulate_message(kEvent, 0xC213, kFailure, {});
  const Words error = Words{225, 0, 0, 0, 14, 0, 0, 0} + number(7, 8) + number(kFailure, 8);
  const Messages said = reports();
  ASSERT_EQ(said.size(), 1u);
  EXPECT_EQ(Words(said[0].begin(), said[0].begin() + error.size()), error);
}

// The host can change how often a session measures. The radio may confirm this before the end of the first measurement,
// from which the hub learns the ranging interval. The hub then ignores the confirmation, but must still accept the next
// change.
TEST_F(GeneralizedRangingMessages, MeasuringRateCanChangeAgainAfterAnEarlyConfirmation) {
  begin();
  emulate_message(1, 0xC201, 0, {});
  EXPECT_EQ(send_command(0x2F, {7, 0, 3}), IoStatus::ok);
  received_messages();
  emulate_message(1, 0xC029, 0, {0, 0, 3});
  end_cycle(300);
  EXPECT_EQ(send_command(0x2F, {7, 0, 0}), IoStatus::ok);
  EXPECT_EQ(received_messages(), (Messages{{0x29, 0x40, 0, 0, 0, 0, 0}}));
}

// A payload is outdated after 2.5 ranging intervals. The hub then tells the radio to remove it, and repeats this
// message after every further cycle, because the radio may have missed it.
TEST_F(GeneralizedRangingMessages, HubRepeatedlyTellsTheRadioToRemoveOutdatedSessionData) {
  const auto message = [](const Words& payload) {
    return Messages{filled(Words{0x28, 0x40, 0, 0, 1, 0, 0, static_cast<u8>(payload.size())} + payload, 24)};
  };
  begin();
  emulate_message(1, 0xC201, 0, {});
  reports();
  EXPECT_EQ(send_command(0x2B, filled({7, 0, 2, 8, 9}, 19)), IoStatus::ok);
  EXPECT_EQ(received_messages(), message({8, 9}));
  end_cycle(100);
  EXPECT_EQ(received_messages(), Messages{});
  for (u32 i = 0; i < 2; ++i) {
    run(300);
    end_cycle(100);
    EXPECT_EQ(received_messages(), message({}));
  }
  constexpr u8 kError = 225;
  for (const Words& report : reports()) EXPECT_NE(report[0], kError);
}

TEST_F(RangingMessages, TheHostIsNotifiedAfterCancellingAJob) {
  const Words ones(8, 0xFF);
  const auto event = [&](u8 what, u8 reason) {
    return filled(Words{226, 0, 0, 0, 7, 0, what, reason} + ones, 143);
  };
  EXPECT_EQ(send_command(0x21, request_of(103, 24, 0x40)), IoStatus::ok);
  EXPECT_EQ(reports(), (Messages{filled({246, 0, 0, 0, 1}, 143)}));
  EXPECT_EQ(send_command(0x24, {7, 0}), IoStatus::ok);
  EXPECT_EQ(reports(), Messages{event(5, 7)});
  EXPECT_EQ(send_command(0x24, {7, 0}), IoStatus::error);

  // Converts the hub's time to the radio's time, and back.
  EXPECT_EQ(send_command(0x37, Words{3, 2} + number(1'000'000, 8)), IoStatus::ok);
  EXPECT_EQ(reports(),
            (Messages{filled(Words{247, 0, 0, 0, 3, 2} + number(1'000'000, 8) + number(1'000'000, 8), 143)}));
}
}  // namespace
