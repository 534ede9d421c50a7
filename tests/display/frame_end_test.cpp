// needs: images/dispfw
// The host sends a request while the firmware handles the end of a frame. The tests try many requests at many moments.
#include <gtest/gtest.h>

#include "display/registry/runtime_properties.h"
#include "host/display/machine.h"

namespace {
struct HostRequest {
  const char* name;
  // Sends the request; `swap` is the swap whose frame ends.
  void (*send)(host::DisplayDriver& driver, u32 swap);
};
void set_normal(host::DisplayDriver& driver, bool on) {
  driver.link.call(host_calls::set_boolean, static_cast<u32>(GXV::RuntimeProperty::enableNormalMode), on);
}
void PrintTo(const HostRequest& request, std::ostream* to) { *to << request.name; }

struct FrameEnd : testing::TestWithParam<HostRequest> {};
TEST_P(FrameEnd, ToleratesAnyRequestOfTheHost) {
  // In each pass, the host's request arrives at a different moment after the end of a frame: after 1, 2000, 3999, ...
  // nanoseconds. The simulated core executes an instruction in one nanosecond, so each request interrupts the
  // firmware's work at a different instruction.
  constexpr soc::Time kWork = 30 * soc::kMicrosecond, kStep = 1999;
  host::DisplayMachine machine;
  host::DisplayDriver& driver = machine.driver;
  machine.session.image.patches().set('bArg', "gxv_vistub=1");
  machine.session.boot();
  driver.registry.set_frame_timing();
  driver.connect();
  driver.wait(driver.show({}, 1));
  bool has_ended = false;
  machine.pipe.on_picture = [&](const soc::Picture&) { has_ended = true; };
  u32 colour = 1;
  for (const bool is_normal : {false, true}) {
    set_normal(driver, is_normal);
    for (soc::Time instruction = 1; instruction < kWork; instruction += kStep) {
      has_ended = false;
      const u32 swap = driver.show({}, ++colour);
      ASSERT_TRUE(machine.session.run_until([&] { return has_ended; }));
      machine.session.run_for(instruction);
      GetParam().send(driver, swap);
      ASSERT_TRUE(driver.wait(driver.show({}, ++colour)).is_shown) << instruction;
      EXPECT_EQ(machine.pipe.picture.at(0, 0), colour) << instruction;
      EXPECT_EQ(driver.completions.size(), driver.started_swaps) << instruction;
    }
  }
}
INSTANTIATE_TEST_SUITE_P(
    , FrameEnd,
    testing::Values(HostRequest{"AnotherSwap", [](auto& driver, u32) { driver.show({}, 0); }},
                    HostRequest{
                        "ACancellation",
                        [](auto& driver, u32 swap) { driver.link.call(host_calls::cancel_swap, swap); }},
                    HostRequest{"AWait",
                                [](auto& driver, u32 swap) {
                                  driver.link.call(host_calls::wait_for_swap, false, swap, kUntilEnded, 0);
                                }},
                    HostRequest{"APowerCycle",
                                [](auto& driver, u32) {
                                  driver.switch_power(false);
                                  driver.switch_power(true);
                                }},
                    HostRequest{"AnotherMode",
                                [](auto& driver, u32) {
                                  for (const bool is_normal : {true, false, true})
                                    set_normal(driver, is_normal);
                                }}),
    [](const auto& info) { return std::string(info.param.name); });
}  // namespace
