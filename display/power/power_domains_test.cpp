#include "display/power/power_domains.h"

#include <gtest/gtest.h>

#include "kernel/drivers/power/dev_pmgr.h"
#include "kernel/host/syslog.h"
#include "kernel/native/registers.h"
#include "kernel/native/stopped.h"
#include "soc/power_manager.h"

KSQ_status _ksq_vsyslog(u32, const char*, u32, const char*, std::va_list) { return KSQ_ST_OK; }

namespace {
constexpr u64 kWindow = 0x1000'0000, kStates = 0x100, kAuxiliary = 0x200;
constexpr PowerDevice device(u32 id) {
  return {.id = id, .power_state = kStates + id * 8 % 0x100, .auxiliary = kAuxiliary + id * 8 % 0x100};
}
constexpr PowerDevice kDevices[] = {device(77), device(78), device(79), device(80), device(81), {}};
}  // namespace
PowerManager KSQ_dev_pmgr({kWindow, 0x1000}, kDevices);

namespace {
class PowerDomains : public testing::Test {
 protected:
  PowerDomains() { EXPECT_EQ(_ksq_pmgr_platform_init(), KSQ_ST_OK); }

  // Returns the domains that are on.
  static std::vector<u32> on() {
    std::vector<u32> found;
    for (const u32 id : {77, 78, 79, 80, 81})
      if (KSQPMGR_get_powerstate(id) == kPowerOn) found.push_back(id);
    return found;
  }

  soc::PowerManager model{{{kStates, kStates + 0xFF}}, {}};
  NativeRegisterWindow window{kWindow, 0x1000, model};
};

TEST_F(PowerDomains, ChildDomainKeepsItsParentsOn) {
  using Ids = std::vector<u32>;
  EXPECT_EQ(on(), Ids{});
  KSQPMGR_enable_device(123);  // a virtual domain, which has no registers of its own
  KSQPMGR_enable_device(123);
  EXPECT_EQ(on(), (Ids{77, 79, 80, 81}));
  EXPECT_EQ(KSQPMGR_get_powerstate(123), kPowerOn);
  KSQPMGR_enable_device(124);
  EXPECT_EQ(on(), (Ids{77, 78, 79, 80, 81}));
  EXPECT_EQ(_ksq_pmgr_find_node(77)->users, 2);
  KSQPMGR_disable_device(123);
  EXPECT_EQ(on(), (Ids{77, 78}));
  KSQPMGR_disable_device(124);
  KSQPMGR_disable_device(124);
  EXPECT_EQ(on(), Ids{});
  EXPECT_THROW(KSQPMGR_enable_device(5), Stopped);
}

TEST_F(PowerDomains, StayOnUntilTheLastUserSwitchesThemOff) {
  using Ids = std::vector<u32>;
  for (const auto& [first, left] : {std::pair(79u, Ids{77, 79, 80}), std::pair(80u, Ids{77, 79})}) {
    KSQPMGR_enable_device(80);
    KSQPMGR_enable_device(79);  // the domain is already on, because domain 80 needs it
    KSQPMGR_disable_device(first);
    EXPECT_EQ(on(), left);
    KSQPMGR_disable_device(79 + 80 - first);
    EXPECT_EQ(on(), Ids{});
  }
}

// If only the image restarts, the hardware may still use domains that the new run has not switched on yet.
TEST_F(PowerDomains, StayOnAboveADomainOfTheImagesPreviousRun) {
  constexpr struct { u32 left_on, user, other_user; } kCases[] = {{78, 124, 123}, {79, 123, 124}};
  for (const auto& [left_on, user, other_user] : kCases) {
    SCOPED_TRACE(left_on);
    for (const u32 id : {77u, left_on}) ksqpmgr_set_ps_reg(id, KSQ_DEVICE_ON, _ksq_pmgr_find_node(id)->flags);
    KSQPMGR_enable_device(other_user);
    KSQPMGR_disable_device(other_user);
    EXPECT_TRUE(model.is_on(device(77).power_state));
    EXPECT_TRUE(model.is_on(device(left_on).power_state));
    KSQPMGR_enable_device(user);
    KSQPMGR_disable_device(user);
    for (const u32 id : {77u, left_on}) EXPECT_FALSE(model.is_on(device(id).power_state));
  }
}

TEST_F(PowerDomains, PoweringOffADomainSetsBitsInItsAuxiliaryRegister) {
  const PowerDevice panel = device(79);
  KSQPMGR_enable_device(79);
  EXPECT_EQ(model.get(panel.auxiliary) >> 28 & 3, 0u);
  EXPECT_EQ(model.get(panel.power_state) >> 28 & 1, 1u);
  KSQPMGR_disable_device(79);
  EXPECT_EQ(model.get(panel.auxiliary) >> 28 & 3, 3u);
  EXPECT_EQ(model.get(panel.power_state) >> 28 & 1, 0u);
}
}  // namespace
