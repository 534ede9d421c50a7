// needs: images/dispfw
// Services of the display image that are created and ended at run time. The host reads their properties and logs.
#include <gtest/gtest.h>

#include <algorithm>

#include "display/test_kit/commands.h"
#include "host/display/machine.h"
#include "kit/system/commands.h"

namespace {
using host::to_display_bytes;

struct Display : host::DisplayMachine {
  explicit Display(std::string_view boot_arguments) {
    session.image.patches().set('name', "pyx");
    session.image.patches().set('bArg', std::string("gxv_vistub=1 ").append(boot_arguments));
    session.boot();
    system.connect();
  }

  IoStatus test(const char* service, u16 type, std::string_view name = "") {
    std::vector<std::byte> payload(sizeof(TestHeader));
    for (const char letter : name) payload.push_back(std::byte(letter));
    return system[service].command(type, payload).status;
  }
};

TEST(Services, CanBeCreatedAndEndedByTheHost) {
  using std::string_view_literals::operator""sv;
  Display display("ZLQS_enable=1");
  EXPECT_EQ(display.test("test-service", kTestEcho), IoStatus::ok);
  EXPECT_EQ(display.test("test-service", kTestCreate, "no end"), IoStatus::bad_argument);
  const auto create_and_end = [&] {
    EXPECT_EQ(display.test("test-service", kTestCreate, "outer\0"sv), IoStatus::ok);
    EXPECT_EQ(display.test("outer", kTestCreate, "inner\0"sv), IoStatus::ok);
    EXPECT_EQ(display.test("inner", kTestEcho), IoStatus::ok);
    // Ending "outer" also ends the service that is attached to it.
    EXPECT_EQ(display.test("outer", kTestTerminate), IoStatus::ok);
    EXPECT_TRUE(display.session.run_until(
        [&] { return !display.system.has_session("outer") && !display.system.has_session("inner"); }));
    display.session.run_for(soc::kMillisecond);
    return display.firmware_object_count();
  };
  const u64 objects = create_and_end();
  for (int i = 0; i < 10; ++i) ASSERT_EQ(create_and_end(), objects);
}

TEST(Services, ReturnCompleteAnswersEvenIfTheHostExpectsFewerBytes) {
  Display display("ZLQS_enable=1");
  std::string payload(100, 0);
  payload[0] = 7;
  const auto& service = display.system["test-service"];
  for (const u32 expected : {0, 24, 200}) {
    const auto echo = service.command(kTestEcho, to_display_bytes(payload), expected);
    EXPECT_EQ(echo.data.size(), 100u) << expected;
    EXPECT_EQ(echo.data[0], std::byte{7});
  }
  for (const u32 room : {64, 20'000})
    EXPECT_EQ(service.send_command_with_large_answer(kTestEcho, to_display_bytes(payload), room).data.size(),
              room)
        << "which is all the room that the host's buffer has";
}

// Some functions visit all services recursively, so the depth to which services can be nested is limited.
TEST(Services, CannotBeNestedTooDeeply) {
  Display display("ZLQS_enable=1");
  std::string name = "test-service";
  u32 depth = 0;
  for (IoStatus status = IoStatus::ok; depth < 40; ++depth) {
    const std::string next = "s" + std::to_string(depth);
    status = display.test(name.c_str(), kTestCreate, next + '\0');
    if (status != IoStatus::ok) break;
    name = next;
  }
  EXPECT_GT(depth, 5u);
  EXPECT_LT(depth, 20u);
  EXPECT_EQ(display.system["system"].get_object(kGetServices).type, kPropertyDictionary);
  EXPECT_EQ(display.test("s0", kTestTerminate), IoStatus::ok);
  EXPECT_TRUE(display.session.run_until([&] { return !display.system.has_session(name); }));
}

// The ring has space for about 250 answers. The host only starts to read them after the firmware has created a service
// and tried to announce it.
TEST(Services, AreAnnouncedEvenIfTheHostsRingWasFull) {
  for (int answers = 240; answers < 256; answers += 3) {
    Display display("ZLQS_enable=1");
    const u32 service = display.system["test-service"].interface;
    display.system.link.enable_reading(false);
    display.system.on_answer = [](const Packet&) {};
    for (int i = 0; i < answers; ++i)
      display.system.send(service,
                          {.category = PacketCategory::command, .type = 999, .payload = bytes_of(i)});
    std::string request(4 + sizeof(TestHeader), 0);
    request += std::string("late\0", 5);
    display.system.send(
        service,
        {.category = PacketCategory::command, .type = kTestCreate, .payload = to_display_bytes(request)});
    display.session.run_for(20 * soc::kMillisecond);
    display.system.link.enable_reading(true);
    EXPECT_TRUE(display.session.run_until([&] { return display.system.has_session("late"); })) << answers;
  }
}

// A service ends at the same time as the connection to the host.
TEST(Services, CanEndWhileTheHostDisconnects) {
  using std::string_view_literals::operator""sv;
  Display display("ZLQS_enable=1");
  const std::vector<std::byte> payload(sizeof(u32) + sizeof(TestHeader));
  const auto end_and_go = [&](soc::Time delay) {
    EXPECT_EQ(display.test("test-service", kTestCreate, "short-lived\0"sv), IoStatus::ok);
    display.system.send(display.system["short-lived"].interface,
                        {.category = PacketCategory::command, .type = kTestTerminate, .payload = payload});
    display.session.run_for(delay);
    display.system.disconnect();
    display.system.connect();
    display.session.run_for(soc::kMillisecond);
    return display.firmware_object_count();
  };
  const u64 objects = end_and_go(soc::kMillisecond);
  for (soc::Time delay = 0; delay < 150 * soc::kMicrosecond; delay += 3 * soc::kMicrosecond)
    ASSERT_EQ(end_and_go(delay), objects) << delay;
}

// The host may request the property of a service that does not exist yet. Such a request expires after a second.
TEST(Services, WriteAPropertyToTheLogWhenTheHostRequestsIt) {
  using std::string_view_literals::operator""sv;
  Display display("ZLQS_enable=1");
  const auto request_name = [&] {  // requests the property "name" of the service "late"
    constexpr std::string_view kRequest =
        "\xD3\0\0\0\2\0\0\x81\3\0\0\x09key\3\4\0\0\x09name\4\0\0\x09name\4\0\0\x89late"sv;
    display.system["system"].report(kPrintPropertyToLog, to_display_bytes(kRequest));
  };
  const auto has_logged = [&] { return display.session.syslog.has_line("[ZLK]late"); };
  request_name();
  display.session.run_for(1100 * soc::kMillisecond);
  EXPECT_EQ(display.test("test-service", kTestCreate, "late\0"sv), IoStatus::ok);
  display.session.run_for(10 * soc::kMillisecond);
  EXPECT_FALSE(has_logged());
  request_name();
  EXPECT_TRUE(display.session.run_until(has_logged, soc::kMillisecond));

  EXPECT_EQ(display.test("late", kTestTerminate), IoStatus::ok);
  EXPECT_TRUE(display.session.run_until([&] { return !display.system.has_session("late"); }));
  display.session.syslog.lines.clear();
  request_name();
  display.session.run_for(soc::kSecond / 2);
  EXPECT_FALSE(has_logged());
  EXPECT_EQ(display.test("test-service", kTestCreate, "late\0"sv), IoStatus::ok);
  EXPECT_TRUE(display.session.run_until(has_logged, 10 * soc::kMillisecond));
}

TEST(Services, LogTheirStartAndTheSessionsThatOpenThem) {
  Display display("pyx-zlk-log=0x32");
  EXPECT_TRUE(display.session.syslog.has_line("] start"));
  display.session.syslog.lines.clear();
  display.system["system"].report(kPrintServicesToLog, {});
  display.session.run_for(50 * soc::kMillisecond);
  EXPECT_TRUE(display.session.syslog.has_line("'zlksmc-service' <state:0x20"));
  EXPECT_TRUE(display.session.syslog.has_line("'gxv-link' <state:0x0 ")) << "which nobody is to find";
  EXPECT_TRUE(display.session.syslog.has_line("handleOpen by [ZLKSystemServiceClient:")) << "a session";
  EXPECT_TRUE(display.session.syslog.has_line("] endpointStateChanged 0x1")) << "which means `connected`";
}

TEST(Services, LogTheEndOfEachSessionOnce) {
  Display display("pyx-zlk-log=0x32");
  display.session.run_for(10 * soc::kMillisecond);  // until all sessions exist
  const auto sessions = static_cast<std::ptrdiff_t>(display.system.all().size());
  display.session.syslog.lines.clear();
  display.system.disconnect();
  display.session.run_for(10 * soc::kMillisecond);
  const auto ends_session = [](const host::LogLine& line) {
    return line.text.find("] terminate [") != std::string::npos;
  };
  EXPECT_EQ(std::ranges::count_if(display.session.syslog.lines, ends_session), sessions);
}
}  // namespace
