#include "hub/framework/services/registry.h"

#include <gtest/gtest.h>

#include "hub/framework/services/table.h"
#include "hub/native/framework.h"

namespace {
std::vector<std::string> events;

struct Played final : HMXService {
  constexpr explicit Played(const char* name, u32 score = 100, IoStatus found = IoStatus::ok)
      : name(name), score(score), found(found) {}

  void note(const char* what) { events.push_back(std::string(what) + ' ' + name); }
  IoStatus probe(u32& best) override {
    best = score;
    return found;
  }
  IoStatus start(RunLoop&) override { return note("start"), IoStatus::ok; }
  void systemReady(RunLoop&) override { note("ready"); }
  IoStatus getProperty(u32 key, Writer& out, Client client) override {
    if (key == 1) return out.write(score) ? IoStatus::ok : IoStatus::bad_argument;
    return HMXService::getProperty(key, out, client);
  }
  IoStatus processCommand(u32, Bytes, Writer&) override {
    note(run_loop->is_current() ? "called" : "called elsewhere");
    return IoStatus::ok;
  }
  void handleNotification(const Notification& notification) override {
    note(std::to_string(notification.as<u32>()).c_str());
  }

  const char* const name;
  const u32 score;
  const IoStatus found;
};

constinit Played application("application"), worse("worse", 100), best("best", 110),
    absent("absent", 200, IoStatus::no_device), compass("compass"), equal_compass("equal compass");
}  // namespace
SERVICE(application, application);
SERVICE(bmi262_accelerometer, worse);
SERVICE(bmi284tc_accelerometer, best);
SERVICE(bmi284_accelerometer, absent);
SERVICE(hscdtd602a_compass, compass);
SERVICE(tld3170_compass, equal_compass);

namespace {
struct Services : testing::Test {
  static void SetUpTestSuite() {
    native_start_services();
    starts = std::exchange(events, {});
  }
  void SetUp() override { events.clear(); }

  static inline std::vector<std::string> starts;
};

TEST_F(Services, OnlyTheBestMatchingDriversOfADeviceAreStarted) {
  EXPECT_EQ(starts, (std::vector<std::string>{"start application", "start best", "start compass",
                                              "start equal compass", "ready best", "ready compass",
                                              "ready equal compass", "ready application"}));
  u32 score = 0;
  Writer out({reinterpret_cast<u8*>(&score), sizeof score});
  EXPECT_EQ(HMX_service_get_property(HMX_service_find_by_name("accel"), 1, out, nullptr), IoStatus::ok);
  EXPECT_EQ(score, 110u);
  EXPECT_FALSE(HMX_service_find_by_name("gyro"));

  // The IDs do not depend on which services the image contains.
  EXPECT_EQ(HMX_service_find_by_name("HMXApp")->id, 0x1000'0000u);
  EXPECT_EQ(HMX_service_find_by_name("compass")->id, 0x1000'0012u);
  const auto services = all_services();
  EXPECT_EQ(services.size(), 46u);
  EXPECT_EQ(services.back().id, 0x1000'0029u);
}

// Services that set properties of other services often ignore the result, so a refusal is logged.
TEST_F(Services, LogRepeatedAttemptsToSetAnUnsupportedPropertyOnce) {
  native_log.clear();
  for (int i = 0; i < 2; ++i)
    EXPECT_EQ(HMX_service_set_property(HMX_service_find_by_name("compass"), 5, bytes_of(u32{1}), nullptr),
              IoStatus::unsupported);
  EXPECT_EQ(native_log, std::vector<std::string>{"compass refuses property 5"});
}

TEST_F(Services, AreCalledOnTheirOwnRunLoop) {
  static RunLoop own;
  own.init("own", nullptr, 256, 20);
  compass.run_loop = &own;
  Writer out({});
  for (const char* name : {"accel", "compass"})
    EXPECT_EQ(HMX_service_call(HMX_service_find_by_name(name), 99, {}, out), IoStatus::ok);
  EXPECT_EQ(events, (std::vector<std::string>{"called best", "called compass"}));
}
}  // namespace
