// needs: images/dispfw
// Checks the calls in which the firmware reports power states and swaps to the host. While the host handles such a
// report, it may request another power state. The test writes the codes and records of the calls byte by byte, to check
// their layout.
#include <gtest/gtest.h>

#include "host/display/machine.h"

namespace {
using Bytes = std::vector<u8>;

struct ReportedCall {  // a call that the firmware makes to the host
  const char* name;
  u32 selector;
  std::size_t input, output;  // sizes in bytes

  template <typename Answer>
  bool serve(std::span<const u8> in, std::span<u8> out, const Answer& answer) const {
    EXPECT_EQ(std::pair(in.size(), out.size()), std::pair(input, output));
    answer(in);
    return true;
  }
};

TEST(PowerReports, HostCanRequestAnotherPowerStateWhileHandlingThem) {
  constexpr ReportedCall kCalls[] = {
      {"D574", 0x4435'3734, 4, 4}, {"D577", 0x4435'3737, 4, 0}, {"D589", 0x4435'3839, 1692, 0}};
  host::DisplayMachine machine;
  host::DisplayDriver& driver = machine.driver;
  machine.session.boot();
  driver.connect();
  const host::Surface surface = driver.allocate(64, 64);
  const auto request_power = [&](bool on) {  // returns the power level that the display will reach
    const Bytes request{on, 0, 0, 0, 0, 0, 0, 0, 0, 0};
    Bytes answer(8, 0xFF);
    driver.link.send_call(0x4134'3638, request, answer);
    EXPECT_EQ(Bytes(answer.begin() + 1, answer.end()), Bytes(7));
    return answer[0];
  };
  for (const ReportedCall& reported : kCalls)
    for (const bool on : {false, true}) {
      SCOPED_TRACE(reported.name + std::string(on ? ", as it goes on" : ", as it goes off"));
      EXPECT_EQ(request_power(!on), !on);
      for (const bool is_painted : {true, false})
        driver.show({{.surface = surface, .is_ready = is_painted}}, 2);
      bool has_request = true;
      driver.link.answer(reported, [&](std::span<const u8> record) {
        if (reported.input > 4) driver.complete(record[0], record[4]);
        if (std::exchange(has_request, false)) {
          EXPECT_EQ(request_power(!on), !on);
        }
      });
      EXPECT_EQ(request_power(on), !on);  // the host's opposite request during the report prevails
      EXPECT_FALSE(has_request);
      EXPECT_EQ(driver.link.state().has_timings, !on);
    }
  EXPECT_EQ(request_power(true), 1);
  EXPECT_TRUE(driver.wait(driver.show({}, 0x12'3456)).is_shown);
  EXPECT_EQ(machine.pipe.picture.at(0, 0), 0x12'3456u);
  EXPECT_EQ(driver.completions.size(), driver.started_swaps);
}
}  // namespace
