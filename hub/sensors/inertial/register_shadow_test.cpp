// needs: hub/native
#include "hub/sensors/inertial/register_shadow.h"

#include <gtest/gtest.h>

#include <map>

namespace {
struct Bus : SCMController {
  void attachChannel(HMXBusChannel&) override {}
  void configureBus(HMXBusChannel&, const HMXBusSetup*) override {}
  void applyBusConfig(HMXBusChannel&, const scm_channel_config*) override {}
  KSQ_status transfer(HMXBusChannel&, HMXSequence sequence, std::span<std::byte>) override {
    if (!answers) return KSQ_ST_TIMED_OUT;
    registers[sequence[0].address()] = std::to_integer<u8>(sequence[1].bytes()[0]);
    return KSQ_ST_OK;
  }

  bool answers = true;
  std::map<u32, u8> registers;
};

TEST(RegisterShadow, DoesNotSkipAWriteThatFailedBefore) {
  constexpr u16 kRegisterNumberMask[] = {0x17, 0x1C};
  Bus bus;
  HMXBusChannel channels[1] = {{.channel = 0, .bus_address = 0}};
  HMXRegisterPort port(bus, channels, {});
  RegisterShadow shadow(port, 1, kRegisterNumberMask);
  EXPECT_EQ(shadow.write_if_changed(0x17, 3), IoStatus::ok);
  bus.answers = false;
  EXPECT_EQ(shadow.write_if_changed(0x17, 4), IoStatus::timed_out);
  EXPECT_EQ(shadow[0x17], 3);
  bus.answers = true;
  EXPECT_EQ(shadow.write_if_changed(0x17, 4), IoStatus::ok);
  EXPECT_EQ(bus.registers[0x17], 4);

  bus.registers.clear();
  EXPECT_EQ(shadow.restore(), IoStatus::ok);
  EXPECT_EQ(bus.registers, (std::map<u32, u8>{{0x17, 4}, {0x1C, 0}}));
}
}  // namespace
