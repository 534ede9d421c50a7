// needs: images/dispfw
// Services that come and go, and what they tell.
#include <gtest/gtest.h>

#include "display/test_kit/commands.h"
#include "host/display/machine.h"
#include "kit/system/commands.h"

namespace {
using host::display_bytes;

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

TEST(Services, AreCreatedAndEndedByTheHost) {
  using std::string_view_literals::operator""sv;
  Display display("ZLQS_enable=1");
  EXPECT_EQ(display.test("test-service", kTestEcho), IoStatus::ok);
  EXPECT_EQ(display.test("test-service", kTestCreate, "no end"), IoStatus::bad_argument);
  const auto create_and_end = [&] {
    EXPECT_EQ(display.test("test-service", kTestCreate, "outer\0"sv), IoStatus::ok);
    EXPECT_EQ(display.test("outer", kTestCreate, "inner\0"sv), IoStatus::ok);
    EXPECT_EQ(display.test("inner", kTestEcho), IoStatus::ok);
    EXPECT_EQ(display.test("outer", kTestTerminate), IoStatus::ok);  // with what stands below it
    EXPECT_TRUE(display.session.run_until(
        [&] { return !display.system.has("outer") && !display.system.has("inner"); }));
    display.session.run_for(soc::kMillisecond);
    return display.objects();
  };
  const u64 objects = create_and_end();
  for (int i = 0; i < 10; ++i) ASSERT_EQ(create_and_end(), objects);
}

// The service and its connection end at the same time.
TEST(Services, EndWhileTheHostGoes) {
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
    return display.objects();
  };
  const u64 objects = end_and_go(soc::kMillisecond);
  for (soc::Time delay = 0; delay < 150 * soc::kMicrosecond; delay += 3 * soc::kMicrosecond)
    ASSERT_EQ(end_and_go(delay), objects) << delay;
}

TEST(Services, TellTheirLivesInTheLog) {
  Display display("pyx-zlk-log=0x32");
  EXPECT_TRUE(display.session.syslog.has_line("] start"));
  display.session.syslog.lines.clear();
  display.system["system"].report(kLogServices, {});
  display.session.run_for(50 * soc::kMillisecond);
  EXPECT_TRUE(display.session.syslog.has_line("'zlksmc-service' <state:0x20"));
}
}  // namespace
