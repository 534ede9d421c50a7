// needs: images/dispfw
// The host's display driver crashes, which ends all of its calls and answers, and another driver connects.
#include <gtest/gtest.h>

#include "host/display/machine.h"

namespace {
struct Crash {};

TEST(DisplayDriverCrash, NextDriverShowsPictures) {
  host::DisplayMachine machine;
  host::DisplayDriver& driver = machine.driver;
  host::DisplayLink& link = driver.link;
  machine.boot();
  link.open();
  const auto crash_after = [&](soc::Time milliseconds) {
    machine.chip.core.schedule_after(milliseconds * soc::kMillisecond, [] { throw Crash(); });
  };
  const struct {
    const char* description;
    std::function<void()> run;
  } cases[] = {
      {"while it starts",
       [&] {
         crash_after(1);
         link.call(host_calls::start_tarmac_gated);
       }},
      {"before its picture is shown",
       [&] {
         crash_after(1);
         driver.show({}, 0);
       }},
      {"while it switches the display off",
       [&] {
         crash_after(50);
         driver.switch_power(false);
       }},
      {"while it switches the display on",
       [&] {
         driver.switch_power(false);
         crash_after(1);
         driver.switch_power(true);
       }},
      {"while it waits for a picture that it never finishes",
       [&] {
         const u32 swap = driver.show({{.surface = driver.allocate(64, 64), .is_ready = false}});
         crash_after(1);
         link.call(host_calls::wait_for_swap, false, swap, 0, 0);
       }},
  };
  u32 colour = 0;
  for (const auto& [description, run] : cases) {
    SCOPED_TRACE(description);
    const auto run_until_crash = [&] {
      run();
      machine.session.run_for(100 * soc::kMillisecond);
    };
    EXPECT_THROW(run_until_crash(), Crash);
    link.stop_answering();
    machine.session.run_for(20 * soc::kMillisecond);
    driver.take_over_after_crash();
    ++colour;
    EXPECT_TRUE(driver.wait(driver.show({}, colour)).is_shown);
    EXPECT_EQ(machine.pipe.picture.at(0, 0), colour);
    EXPECT_TRUE(machine.session.run_until([&] { return machine.panel.is_on(); }));
  }
}
}  // namespace
