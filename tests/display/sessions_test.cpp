// needs: images/dispfw
// Sessions between the host and the display image's services, through which the host reads their properties. The host
// may disconnect and reconnect at any time.
#include <gtest/gtest.h>

#include "host/display/machine.h"
#include "host/text.h"
#include "kit/endpoints/packet_types.h"
#include "kit/system/commands.h"

namespace {
using host::DisplaySession;
using host::to_display_bytes;

struct Display : host::DisplayMachine {
  Display() {
    // With this argument, the image does not control the panel, so only the test's requests keep it busy.
    session.image.patches().set('bArg', "gxv_vistub=1");
    session.boot();
    system.connect();
  }
};

TEST(Sessions, ReturnThePropertiesOfTheirServices) {
  Display display;
  const DisplaySession& system = display.system["system"];
  EXPECT_EQ(to_text(system.properties), "{reg-chunk: no}");
  EXPECT_EQ(system.property("name").text, "system");
  EXPECT_EQ(host::text_of(system.command(kGetNamedProperty, to_display_bytes("name")).data), "system");

  EXPECT_EQ(system.set("gain", to_display_bytes("\1\2")), IoStatus::ok);
  EXPECT_EQ(system.property("gain").text, "\1\2");

  // If an answer does not fit into the host's buffer, kGetNamedProperty cuts it off, and kGetServices returns an error.
  EXPECT_EQ(host::text_of(
                system.send_command_with_large_answer(kGetNamedProperty, to_display_bytes("name"), 3).data),
            "sys");
  EXPECT_EQ(static_cast<u32>(system.send_command_with_large_answer(kGetServices, {}, 1000).status),
            0xE000'02BC);
  const auto root = system.get_object(kGetServices);
  const auto& expert = root["children"].members.at(0);
  std::string names;
  for (const auto& child : expert["children"].members) names += child["properties"]["name"].text + ' ';
  EXPECT_EQ(names.substr(0, 7), "system ");
}

// The announcement of a session has 100 bytes. They contain the headers of the message and its packet, a name of 32
// bytes, and a boolean property.
TEST(Sessions, AreAnnouncedInTheExpectedFormat) {
  Display display;
  std::vector<std::size_t> sizes;
  display.system.link.on_record = [&](const RingRecord& record) {
    const std::string_view payload(reinterpret_cast<const char*>(record.payload.data()),
                                   record.payload.size());
    if (payload.size() > 47 && payload.substr(40, 7) == std::string_view("system\0", 7))
      sizes.push_back(payload.size());
  };
  display.system.link.begin();
  ASSERT_TRUE(display.session.run_until([&] { return !sizes.empty(); }));
  EXPECT_EQ(sizes, std::vector<std::size_t>{100});
}

// Instead of ringing the doorbell, some hosts send a message that contains the write index of their ring.
TEST(Sessions, AcceptCommandsAnnouncedByMessageInsteadOfDoorbell) {
  Display display;
  const DisplaySession& system = display.system["system"];
  display.session.run_for(10 * soc::kMillisecond);
  u32 flags = 0;
  display.system.link.on_record = [&](const RingRecord& record) { flags = record.flags; };
  const std::string payload = std::string(4, 0) + "name";
  const PacketHeaders headers({.category = PacketCategory::command, .type = kGetNamedProperty},
                              payload.size(), 1, 0, PacketVersion::display);
  const std::array parts{headers.bytes(), to_display_bytes(payload)};
  EXPECT_EQ(display.system.link.send(parts, system.interface, kRingWithoutDoorbell), RingStatus::written);
  display.session.run_for(soc::kMillisecond);
  EXPECT_EQ(flags, 0u);
  display.session.mailbox[32].send(0x00A6'0000'0000'0080);
  display.session.run_for(soc::kMillisecond);
  EXPECT_EQ(flags, 4u);  // kRingDoorbellNow, which marks answers: the firmware has answered
}

TEST(Sessions, StopTheImageOnAnUnsupportedPacketVersion) {
  Display display;
  const u32 system = display.system["system"].interface;
  const PacketHeaders headers({.category = PacketCategory::command}, 0, 1, 0, PacketVersion{5});
  EXPECT_EQ(display.system.link.send({{headers.bytes()}}, system), RingStatus::written);
  EXPECT_EQ(display.session.run_until_stopped(), KSQ_STOP_ABORT);
  EXPECT_NE(display.session.describe_stop().find("unsupported subpacket version"), std::string::npos);
}

TEST(Sessions, AcceptSeveralPacketsInOneMessage) {
  Display display;
  const DisplaySession& system = display.system["system"];
  std::vector<u16> answered;
  display.system.on_answer = [&](const Packet& packet) { answered.push_back(packet.sequence); };
  // A single transport header precedes all packets of the message.
  const auto command = [](u16 number, u64 claimed_size) {
    const PacketHeaders headers({.category = PacketCategory::command, .type = 999, .sequence = number},
                                claimed_size, 1, 0, PacketVersion::display);
    const auto bytes = headers.bytes().subspan(number == 1 ? 0 : sizeof(TransportHeader));
    return std::string(reinterpret_cast<const char*>(bytes.data()), bytes.size()) + std::string(4, 0);
  };
  const auto logs_an_error = [&](const std::string& rest) {
    answered.clear();
    const std::string message = command(1, 4) + command(2, 4) + rest;
    EXPECT_EQ(display.system.link.send({{to_display_bytes(message)}}, system.interface), RingStatus::written);
    display.session.run_for(soc::kMillisecond);
    EXPECT_EQ(answered, (std::vector<u16>{1, 2}));
    return display.session.syslog.has_line("too small for payload");
  };
  EXPECT_FALSE(logs_an_error(std::string(4, 0))) << "for padding at the end of the message";
  EXPECT_TRUE(logs_an_error(command(3, 1000))) << "for a packet that is longer than the rest of the message";
}

// The version of each packet selects the layout of its buffer descriptors. In version 3, they have two bytes less.
TEST(Sessions, AcceptPacketsOfDifferentVersionsInOneMessage) {
  Display display;
  const DisplaySession& system = display.system["system"];
  std::map<u16, std::string> answers;
  display.system.on_answer = [&](const Packet& packet) {
    answers[packet.sequence] = host::text_of(packet.payload.subspan(sizeof(IoStatus)));
  };
  const auto key = display.session.memory.allocate(4096);
  std::ranges::copy(to_display_bytes("name"), key.bytes.begin());
  const OutOfLineBufferLocations buffers{.input = key.address, .input_size = 4};
  std::string message;
  for (const auto& [version, size] : {std::pair{PacketVersion::display, sizeof buffers},
                                      {PacketVersion::display_v3, kOldOutOfLineBufferLocationsSize}}) {
    const PacketHeaders headers({.category = PacketCategory::command_with_buffers,
                                 .type = kGetNamedProperty,
                                 .sequence = static_cast<u16>(version)},
                                4 + size, 1, 0, version);
    const auto bytes = headers.bytes().subspan(message.empty() ? 0 : sizeof(TransportHeader));
    message.append(reinterpret_cast<const char*>(bytes.data()), bytes.size()).append(4, 0);
    message.append(reinterpret_cast<const char*>(&buffers), size);
  }
  EXPECT_EQ(display.system.link.send({{to_display_bytes(message)}}, system.interface), RingStatus::written);
  display.session.run_for(soc::kMillisecond);
  EXPECT_EQ(answers, (std::map<u16, std::string>{{3, "system"}, {4, "system"}}));
}

// A record without a payload must be ignored, and the following records must be handled. The test sets a record's
// length to 0 in the ring. Even an empty record takes 64 bytes there, so the next record is still found.
TEST(Sessions, IgnoreAnEmptyRecord) {
  Display display;
  const DisplaySession& system = display.system["system"];
  const std::string_view marker = "Zq#!";
  const u16 number =
      display.system.send(system.interface, {.category = PacketCategory::command,
                                             .type = kGetNamedProperty,
                                             .payload = to_display_bytes(std::string(4, 0).append(marker))});
  const auto memory = display.session.memory.at(chip::kDisplayHostRamAddress, 1 << 20).bytes;
  const std::string_view text(reinterpret_cast<const char*>(memory.data()), memory.size());
  // Position of the record's payload. In the payload, the marker follows the message's header (16 bytes), the packet's
  // header (24 bytes) and an unused word.
  const std::size_t payload = text.find(marker) - 4 - 24 - 16;
  ASSERT_LT(payload, text.size());
  ASSERT_EQ(text.substr(payload - 16, 4), "IOP ");
  std::ranges::fill(memory.subspan(payload - 12, 4), std::byte{});
  const auto answer = [&] { return system.property("name").text; };
  EXPECT_EQ(answer(), "system");
  EXPECT_FALSE(display.system.answers.contains(number));
}

TEST(Sessions, RefuseInvalidCommands) {
  Display display;
  const DisplaySession& system = display.system["system"];
  const std::string long_name(64, 'x');
  const struct {
    u16 type;
    std::string_view payload;
    IoStatus status;
  } cases[] = {
      {kGetNumberedProperty, "12345", IoStatus::bad_argument},
      {kGetNumberedProperty, "1234", IoStatus::unsupported},
      {kGetNamedProperty, "", IoStatus::bad_argument},
      {kGetNamedProperty, long_name, IoStatus::bad_argument},
      {kGetNamedProperty, "nothing", IoStatus::unsupported},
      {kGetNamedProperty, "ZLKDiagnostics", IoStatus::unsupported},
      {kGetPropertyObject, "nothing", IoStatus::bad_argument},
      {kSetNamedProperty, {"\4\0\0\0gain", 8}, IoStatus::bad_argument},
      {kSetNamedProperty, {"\xFF\xFF\xFF\xFFgain", 8}, IoStatus::bad_argument},
      {kSetPropertyObject, {"\4\0\0\0gain\xD3\0\0\0\0\0\0\5", 16}, IoStatus::bad_argument},
      {kSetPropertyObject, {"\4\0\0\0gain\xD3", 9}, IoStatus::bad_argument},
      {999, "", IoStatus::unsupported},
  };
  for (const auto& [type, payload, status] : cases)
    EXPECT_EQ(system.command(type, to_display_bytes(payload)).status, status) << type << ' ' << payload;
  for (const char* const line : {"[ZLK]AssertMacros:   error: 0", "[ZLK]Invalid size:0x1"})
    EXPECT_TRUE(display.session.syslog.has_line(line)) << line;
  const DisplaySession nobody(display.system, 77, "nobody", {});
  EXPECT_EQ(nobody.command(kGetNamedProperty, to_display_bytes("name")).status, IoStatus::no_device);
  constexpr u16 kNumber = 1000;
  const PacketHeaders without_data({.category = PacketCategory::command, .sequence = kNumber}, 8, 1, 0,
                                   PacketVersion::display);
  EXPECT_EQ(display.system.link.send({{without_data.bytes()}}, nobody.interface), RingStatus::written);
  EXPECT_EQ(display.system.await_answer(kNumber).status, IoStatus::no_device);
}

TEST(Sessions, RefuseBuffersThatCannotBeMapped) {
  Display display;
  const DisplaySession& system = display.system["system"];
  const u64 memory = display.session.memory.allocate(0x4000).address;
  // A buffer of this size would fit into the image's address space, but there are not enough page tables to map it.
  constexpr u32 kTooMuch = 140'000'000;
  const OutOfLineBufferLocations cases[] = {
      {.output = memory, .output_size = kTooMuch},
      {.output = memory, .output_size = 0xFFFF'FFFF},
      {.input = memory, .input_size = kTooMuch},
      {.input = memory + 64, .input_size = 4},
      {.input = memory, .input_size = 4, .input_is_cookie = 1},  // the image has not issued this cookie
      {.input = 0, .input_size = 4},
      {.output = 0, .output_size = 64},  // asks for memory of the image, which this endpoint does not provide
  };
  for (const OutOfLineBufferLocations& locations : cases) {
    std::string payload(4, 0);
    payload.append(reinterpret_cast<const char*>(&locations), sizeof locations).append("name");
    const auto answer = display.system.await_answer(
        display.system.send(system.interface, {.category = PacketCategory::command_with_buffers,
                                               .type = kGetNamedProperty,
                                               .payload = to_display_bytes(payload)}));
    EXPECT_EQ(static_cast<u32>(answer.status), 0xE000'02C2) << &locations - cases;
  }
  EXPECT_EQ(system.property("name").text, "system");
}

TEST(Sessions, CanBeReopenedWithoutLeaks) {
  Display display;
  const auto reconnect_and_count = [&](bool disconnects) {
    if (disconnects) display.system.disconnect();
    display.system.connect();
    return display.firmware_object_count();
  };
  const u64 objects = reconnect_and_count(true);
  for (int i = 0; i < 20; ++i) ASSERT_EQ(reconnect_and_count(i % 2), objects) << i;

  // The session is named after the service. If the host has overwritten that name, the session is named after the
  // service's class.
  EXPECT_EQ(display.system["system"].set("name", to_display_bytes("?")), IoStatus::ok);
  display.system.disconnect();
  display.system.connect();
  EXPECT_EQ(display.system["ZLKSystemService"].property("name").text, "?");
}

// Here the host offers the service "pyx-control", which the always-on processor offers in the product. A client in the
// image opens a session with this service.
TEST(Sessions, EndWhenTheHostWithdrawsTheirService) {
  Display display;
  host::DisplaySessions& sessions = display.sessions(33);
  sessions.connect();
  constexpr u32 kOffered = 50, kNothing = 0;
  std::vector<u16> reports;
  sessions.link.on_record = [&](const RingRecord& record) {
    PacketReader packets(record.payload);
    if (record.interface == kOffered) reports.push_back(packets.next()->type);
  };
  const auto offer_and_withdraw = [&] {
    const std::string name = std::string("pyx-control") + std::string(21, 0);
    reports.clear();
    sessions.send(kOffered,
                  {.category = PacketCategory::report, .type = 0x30, .payload = to_display_bytes(name)});
    display.session.run_for(soc::kMillisecond);
    sessions.send(kOffered, {.category = PacketCategory::report, .type = 50, .payload = bytes_of(kNothing)});
    EXPECT_EQ(reports, std::vector<u16>{18});
  };
  offer_and_withdraw();
  display.session.run_for(soc::kMillisecond);
  const u64 objects = display.firmware_object_count();
  offer_and_withdraw();
  offer_and_withdraw();  // this offer follows the previous withdrawal without a pause
  display.session.run_for(soc::kMillisecond);
  EXPECT_EQ(display.firmware_object_count(), objects);
}

// The host can use up the memory for properties, but this must not affect the memory that the image itself needs.
TEST(Sessions, ReturnAnErrorIfThereIsNoMemoryForAProperty) {
  Display display;
  const DisplaySession& system = display.system["system"];
  constexpr u32 kSize = 1 << 20;
  const std::string large(kSize, 'x');
  const auto set = [&](u16 type, const std::string& name, const std::string& value) {
    const u32 length = static_cast<u32>(name.size());
    return static_cast<u32>(
        system
            .send_command_with_large_answer(
                type, to_display_bytes(std::string(reinterpret_cast<const char*>(&length), 4) + name + value),
                64)
            .status);
  };
  u32 kept = 0;
  while (kept < 64 && set(kSetNamedProperty, "p" + std::to_string(kept), large) == 0) ++kept;
  EXPECT_GT(kept, 2u);
  EXPECT_LT(kept, 64u);
  EXPECT_EQ(set(kSetNamedProperty, "another", large), 0xE000'02BD);
  for (u32 size = kSize / 2; size >= 256; size /= 2)
    for (u32 i = 0; i < 4; ++i)
      if (set(kSetNamedProperty, "q" + std::to_string(size + i), large.substr(0, size)) != 0) break;
  // Many small objects need more memory than their serialized form. This request contains an array of empty strings.
  std::string objects("\xD3\0\0\0", 4);
  const u32 count = 100'000, array = 0x8200'0000 | count;
  objects.append(reinterpret_cast<const char*>(&array), 4);
  for (u32 i = 0; i < count; ++i)
    objects.append(i + 1 < count ? std::string("\0\0\0\x09", 4) : std::string("\0\0\0\x89", 4));
  EXPECT_EQ(set(kSetPropertyObject, "many", objects), 0xE000'02BD);
  EXPECT_EQ(system.property("name").text, "system");
  EXPECT_EQ(host::text_of(system.command(kGetNamedProperty, to_display_bytes("name")).data), "system");
}

// The clients on these endpoints need memory for a copy of each command.
TEST(Sessions, ReturnAnErrorIfThereIsNoMemoryForACommand) {
  Display display;
  const std::string data(20 << 20, 'x');
  for (const u32 endpoint : {35, 36}) {
    display.sessions(endpoint).connect();
    ASSERT_TRUE(display.session.run_until([&] { return !display.sessions(endpoint).all().empty(); }));
    const DisplaySession& session = display.sessions(endpoint).all().begin()->second;
    EXPECT_EQ(
        static_cast<u32>(session.send_command_with_large_answer(0xC0, to_display_bytes(data), 64).status),
        0xE000'02BD);
    EXPECT_EQ(session.command(kGetNamedProperty, to_display_bytes("name")).status, IoStatus::ok) << endpoint;
  }
}

TEST(Sessions, ContinueAfterTheImageHasSlept) {
  Display display;
  const DisplaySession& system = display.system["system"];
  for (int i = 0; i < 3; ++i) {
    display.session.management.request_power(KSQ_POWER_SLEEP);
    ASSERT_TRUE(display.session.run_until([&] { return display.chip.core.is_off(); }));
    display.session.run_for(soc::kSecond);
    display.chip.start(chip::kRamAddress);
    ASSERT_TRUE(display.session.run_until(display.session.is_up));
    EXPECT_EQ(system.property("name").text, "system");
  }
}

// After the host has woken up, its driver may restart the endpoint without sending another request. The image must then
// send the answers to earlier requests.
TEST(Sessions, AnswerWhenTheHostRestartsTheirEndpoint) {
  Display display;
  const u32 system = display.system["system"].interface;
  constexpr u32 kNothing = 0;
  for (int i = 0; i < 3; ++i) {
    display.session.management.stop(32);
    const u16 number = display.system.send(
        system, {.category = PacketCategory::command, .type = 999, .payload = bytes_of(kNothing)});
    display.session.run_for(soc::kMillisecond);
    EXPECT_FALSE(display.system.answers.contains(number));
    display.session.management.start(32);
    display.session.run_for(soc::kMillisecond);
    EXPECT_TRUE(display.system.answers.contains(number)) << i;
  }
}

// The host stops an endpoint before it has received all answers. The other endpoints must continue, and the answers
// must arrive after the endpoint's restart.
TEST(Sessions, AreNotBlockedIfAnotherEndpointIsStopped) {
  for (const u64 word : {0x00C0'0000'0000'0000, 0x00A8'0000'0000'0100, 0x0080'0000'0000'0008}) {
    SCOPED_TRACE(word);
    Display display;
    display.system["system"];
    display.sessions(33).connect();
    display.session.run_for(soc::kMillisecond);
    std::vector<u64> answers;
    display.session.mailbox[33].on_message([&](u64 answer) { answers.push_back(answer >> 48); });
    display.session.mailbox[33].send(word);
    display.session.management.stop(33);
    display.system.connect();
    EXPECT_EQ(display.system["system"].property("name").text, "system");
    EXPECT_EQ(answers, std::vector<u64>());
    display.session.management.start(33);
    display.session.run_for(soc::kMillisecond);
    ASSERT_FALSE(answers.empty());
    EXPECT_EQ(answers[0], word >> 48 == 0xC0 ? 0xC1u : word >> 48 == 0xA8 ? 0xA7u : 0xA0u);
  }
}

// The host connects while the image is still starting its services.
TEST(Sessions, CanBeOpenedWhileTheImageStarts) {
  for (soc::Time delay = 0; delay < 400 * soc::kMicrosecond; delay += 37 * soc::kMicrosecond) {
    host::DisplayMachine display;
    display.session.boot();
    display.session.run_for(delay);
    display.system.connect();
    EXPECT_EQ(display.system["system"].property("name").text, "system") << delay;
  }
}

// A host that sends commands without reading the answers, until both rings are full.
class SilentHost : public testing::Test {
 protected:
  SilentHost() {
    display.system["system"];
    display.sessions(33).connect();
    display.system.on_answer = [this](const Packet& packet) { answered.push_back(packet.sequence); };
    display.system.link.enable_reading(false);
    constexpr u32 kNothing = 0;
    const Packet command{.category = PacketCategory::command, .type = 999, .payload = bytes_of(kNothing)};
    try {
      while (sent < 2000) sent = display.system.send(0, command);
    } catch (const std::runtime_error&) {  // thrown when the ring is full
    }
    EXPECT_GT(sent, 200);
    EXPECT_LT(sent, 2000);
    EXPECT_TRUE(answered.empty());
  }

  Display display;
  u16 sent = 0;
  std::vector<u16> answered;
};

TEST_F(SilentHost, ReceivesEveryAnswerWhenItReadsAgain) {
  display.sessions(33).disconnect();  // works although the rings of endpoint 32 are full
  display.system.link.enable_reading(true);
  display.session.run_until([&] { return answered.size() == sent; });
  ASSERT_EQ(answered.size(), sent);
  for (u16 i = 0; i < sent; ++i) ASSERT_EQ(answered[i], i + 1);
}

void set_property(const DisplaySession& session, const std::string& name, std::size_t size) {
  const u32 length = static_cast<u32>(name.size());
  const std::string setting = std::string(reinterpret_cast<const char*>(&length), 4) + name;
  EXPECT_EQ(session
                .send_command_with_large_answer(kSetNamedProperty,
                                                to_display_bytes(setting + std::string(size, 'x')), 64)
                .status,
            IoStatus::ok);
}

TEST(Sessions, ReturnAnErrorIfAnAnswerExceedsTheRingSize) {
  Display display;
  const DisplaySession& system = display.system["system"];
  set_property(system, "endless", 20'000);
  display.system.link.enable_reading(false);
  for (int i = 0; i < 200; ++i)
    display.system.send(system.interface,
                        {.category = PacketCategory::command, .type = 999, .payload = bytes_of(i)});
  std::string request(sizeof(u32), 0);
  request += "endless";
  const u16 number = display.system.send(system.interface, {.category = PacketCategory::command,
                                                            .type = kGetPropertyObject,
                                                            .payload = to_display_bytes(request)});
  display.session.run_for(10 * soc::kMillisecond);
  display.system.link.enable_reading(true);
  EXPECT_EQ(display.system.await_answer(number).status, IoStatus::no_space);
}

// The host does not read its ring at first. The ring has space for the first answer, but not for the second one, which
// is sent as soon as the host has read the first. The third answer is longer than the free space on either side of the
// second one, so the firmware sends an error instead. On endpoint 36, the firmware's client does not answer requests at
// once, so that two answers wait for space.
TEST(Sessions, SendLongAnswersOneAfterAnother) {
  for (const u32 endpoint : {32, 36}) {
    SCOPED_TRACE(endpoint);
    Display display;
    host::DisplaySessions& sessions = display.sessions(endpoint);
    const auto connect = [&]() -> const DisplaySession& {
      sessions.connect();  // empties the endpoint's rings, so that their free space is known
      display.session.run_for(10 * soc::kMillisecond);
      return sessions.all().begin()->second;
    };
    set_property(connect(), "long", 9000);
    set_property(connect(), "longer", 12'000);
    const DisplaySession& session = connect();
    sessions.link.enable_reading(false);
    std::vector<u16> numbers;
    for (const char* const name : {"long", "long", "longer"}) {
      const std::string payload = std::string(4, 0) + name;
      numbers.push_back(sessions.send(session.interface, {.category = PacketCategory::command,
                                                          .type = kGetNamedProperty,
                                                          .payload = to_display_bytes(payload)}));
    }
    display.session.run_for(10 * soc::kMillisecond);
    sessions.link.enable_reading(true);
    EXPECT_EQ(sessions.await_answer(numbers[0]).data.size(), 9000u);
    EXPECT_EQ(sessions.await_answer(numbers[1]).data.size(), 9000u);
    EXPECT_EQ(static_cast<u32>(sessions.await_answer(numbers[2]).status), 0xE000'02DB);
    EXPECT_EQ(session.command(kGetNamedProperty, to_display_bytes("long")).data.size(), 9000u);
  }
}

TEST(Sessions, DeliverAllAnswersAfterTheHostsMailboxWasFull) {
  Display display;
  const u32 system = display.system["system"].interface;
  std::vector<u16> answered;
  display.system.on_answer = [&](const Packet& packet) { answered.push_back(packet.sequence); };
  display.session.mailbox.enable_reading(false);
  constexpr u32 kNothing = 0;
  for (int i = 0; i < 100; ++i) {
    display.system.send(system,
                        {.category = PacketCategory::command, .type = 999, .payload = bytes_of(kNothing)});
    display.session.run_for(50 * soc::kMicrosecond);
  }
  display.session.mailbox.enable_reading(true);
  EXPECT_TRUE(display.session.run_until([&] { return answered.size() == 100; })) << answered.size();
}

TEST_F(SilentHost, CanReconnectWhileAnswersAreWaiting) {
  display.system.on_answer = nullptr;
  display.system.link.enable_reading(true);
  display.system.connect();
  EXPECT_EQ(display.system["system"].property("name").text, "system");
}
}  // namespace
