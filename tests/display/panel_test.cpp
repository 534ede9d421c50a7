// needs: images/dispfw
// The host powers the built-in panel and speaks to it.
#include <gtest/gtest.h>

#include "host/display/av_session.h"
#include "host/display/machine.h"

namespace {
struct Display : host::DisplayMachine {
  Display() {
    session.boot();
    for (const u32 endpoint : {36, 37, 39}) sessions(endpoint).connect();
  }

  IoStatus set_power(bool on) {
    return host::AvSession(sessions(37), "pyxav-power-zorc")
        .ask(0, 32, [on](AVRecord& fields) { fields.set(1, u32{on}); })
        .result();
  }
};

TEST(Panel, HasItsServicesWhileItHasPower) {
  Display display;
  EXPECT_EQ(display.set_power(true), IoStatus::ok);
  EXPECT_TRUE(display.panel.is_powered());
  EXPECT_TRUE(display.session.run_until(
      [&] { return host::AvSession::find(display.sessions(39), "pyxav-device-zorc"); }));
  EXPECT_EQ(display.set_power(false), IoStatus::ok);
  EXPECT_FALSE(display.panel.is_powered());
  EXPECT_TRUE(display.session.run_until(
      [&] { return !host::AvSession::find(display.sessions(39), "pyxav-device-zorc"); }));
}
}  // namespace
