// needs: images/sensefw_wx72
// Fingers on the glass, as the host hears of them.
#include <gtest/gtest.h>

#include <cmath>

#include "host/sense/machine.h"
#include "host/sense/touches.h"
#include "sense/touch/contacts/contact_report.h"

namespace {
using Bytes = host::SensingHost::Bytes;
using Answer = host::SensingHost::Answer;

struct TouchTest : testing::Test {
  TouchTest() {
    machine.session.boot();
    machine.session.run_until([&] { return host.devices.contains(kTouch); });
  }
  void expect_touches() {
    ASSERT_EQ(host::calibrate_touch(host), IoStatus::ok);
    ASSERT_EQ(host.trigger(kTouch), IoStatus::ok);
    machine.session.run_for(1100 * soc::kMillisecond);
    ASSERT_FALSE(host.reports.empty());
  }
  double now() { return static_cast<double>(machine.chip.core.now()) / soc::kSecond; }

  host::SensingMachine machine{"sensefw_wx72"};
  host::SensingHost& host = machine.host;
};

TEST_F(TouchTest, FollowsAFinger) {
  expect_touches();
  const double start = now() + 0.2;
  const auto finger_at = [start](double seconds) {  // 15 mm a second
    return soc::Finger{4 + 15 * (seconds - start), 6 + 15 * (seconds - start)};
  };
  machine.touch.scan([&](double seconds) {
    return seconds < start || seconds > start + 0.9 ? std::vector<soc::Finger>{}
                                                    : std::vector{finger_at(seconds)};
  });
  std::vector<ContactClass> life;
  u32 reports = 0;
  host.on_report = [&](const host::SensingReport& report) {
    const auto touches = host::as_touches(report);
    if (!touches || touches->contacts.empty()) return;
    ASSERT_EQ(touches->contacts.size(), 1u);
    const auto [id, contact_class, status, x, y] = touches->contacts[0];
    if (life.empty() || life.back() != contact_class) life.push_back(contact_class);
    if (contact_class != ContactClass::accepted) return;
    ++reports;
    const soc::Finger finger = finger_at(touches->seconds);
    EXPECT_LT(std::hypot(x - finger.x, y - finger.y), 1.2) << touches->seconds - start;
  };
  machine.session.run_for(1500 * soc::kMillisecond);
  using enum ContactClass;
  EXPECT_EQ(life, (std::vector{now_accepted, accepted, lifted, none}));
  EXPECT_GT(reports, 50u);
}

TEST_F(TouchTest, PassesOnWhatOnlyTheControllerKnows) {
  machine.session.run_for(50 * soc::kMillisecond);
  EXPECT_EQ(host.get(kTouch, 0xDE).data, machine.touch.description());
  EXPECT_EQ(host.set(kTouch, 0x4C, {1, 2, 3}), (Answer{IoStatus::ok, {}}));
  EXPECT_EQ(machine.touch.set[0x4C], (Bytes{1, 2, 3}));
  EXPECT_NE(host.get(kTouch, 0x9B).status, IoStatus::ok);
  EXPECT_EQ(host.set(kTouch, 0x9B, Bytes(600)).status, IoStatus::bad_argument);
}
}  // namespace
