#include "kernel/drivers/power/dev_power_domain.h"

#include <gtest/gtest.h>

#include "kernel/devices/KSQ_device_methods.h"
#include "kernel/memory/mc.h"
#include "kernel/native/clock.h"
#include "kernel/native/registers.h"
#include "kernel/native/stopped.h"
#include "kernel/native/timers.h"
#include "kernel/power/power.h"
#include "soc/storage.h"

namespace {
int transient_windows;
u32 power_state;
}  // namespace
void _ksq_mc_transient_begin() { ++transient_windows; }
void _ksq_mc_transient_end() { --transient_windows; }
u32 _ksq_power_local_state() { return power_state; }

namespace {
constexpr u64 kControl = 0x1000'0000, kStatus = 0x2000'0000;
constexpr PowerDomainSettings kPlain{.on_mask = 0x100}, kOther{.on_mask = 0x8};
constexpr PowerDomainSettings kShown{.on_mask = 0x1,
                                     .status_window = {kStatus, 4},
                                     .status_mask = 0x6,
                                     .ready_value = 2,
                                     .poll_interval = 10,
                                     .transient_window = true};

// Shows the domain as ready after the given number of reads.
struct Status : soc::RegisterStorage {
  u64 read(u64, int) override { return ++looks >= ready_at ? 0x4 : 0x2; }
  u32 looks = 0, ready_at = 1;
};

class PowerDomainTest : public testing::Test {
 protected:
  PowerDomainTest() {
    transient_windows = 0;
    power_state = KSQ_POWER_OFF;
  }
  u64 gates() const { return control.get(0); }

  soc::RegisterStorage control;
  Status status;
  NativeRegisterWindow control_window{kControl, 4, control}, status_window{kStatus, 4, status};
};

void pass(u64 microseconds) { native_ticks += 24 * microseconds; }

TEST_F(PowerDomainTest, IsOnWhileAnyUserHasEnabledIt) {
  PowerDomain other({kControl, 4}, kOther), domain({kControl, 4}, kPlain);
  EXPECT_EQ(other.start(), KSQ_ST_OK);
  EXPECT_EQ(_ksq_dev_control(&domain, KSQ_DEV_INIT, reinterpret_cast<u64>(&other)), KSQ_ST_OK);
  other.enable();
  domain.enable();
  domain.enable();
  domain.release();
  EXPECT_EQ(gates(), 0x108u);
  EXPECT_EQ(_ksq_dev_control(&domain, KSQ_DOMAIN_IS_ENABLED), KSQ_ST_OK);
  domain.release();
  EXPECT_EQ(gates(), 0x8u);
  EXPECT_EQ(_ksq_dev_control(&domain, KSQ_DOMAIN_IS_ENABLED), KSQ_ST_NOT_READY);
  EXPECT_THROW(domain.release(), Stopped);
}

// If only the image restarts, the control register keeps its value.
TEST_F(PowerDomainTest, IsOffAfterItsStart) {
  PowerDomain domain({kControl, 4}, kPlain);
  control.set(0, kPlain.on_mask | kOther.on_mask);
  EXPECT_EQ(domain.start(), KSQ_ST_OK);
  EXPECT_EQ(gates(), kOther.on_mask);
}

TEST_F(PowerDomainTest, ForcedPowerOffDoesNotChangeTheNumberOfUsers) {
  PowerDomain domain({kControl, 4}, kPlain);
  EXPECT_EQ(domain.start(), KSQ_ST_OK);
  u32 force;
  domain.enable();
  EXPECT_EQ(_ksq_dev_control(&domain, KSQ_DOMAIN_ENABLE, 0, &force), KSQ_ST_OK);
  EXPECT_EQ(_ksq_dev_control(&domain, KSQ_DOMAIN_RELEASE, 0, &force), KSQ_ST_OK);
  EXPECT_EQ(gates(), 0u);
  domain.enable();
  EXPECT_EQ(gates(), 0u);
  domain.release();
  domain.release();
  EXPECT_THROW(domain.release(), Stopped);
}

TEST_F(PowerDomainTest, WaitsUntilTheDomainIsReady) {
  PowerDomain domain({kControl, 4}, kShown);
  EXPECT_EQ(domain.start(), KSQ_ST_OK);
  status.ready_at = 5;
  domain.enable_and_wait();
  EXPECT_EQ(status.looks, 5u);
  EXPECT_EQ(transient_windows, 1);
  domain.release();
  EXPECT_EQ(transient_windows, 0);

  status = {};
  status.ready_at = 3;
  bool called = false;
  PowerDomain::Completion completion{[](void* flag) { *static_cast<bool*>(flag) = true; }, &called};
  const u64 start = native_ticks;
  domain.enable_and_call(&completion);
  while (native_is_timer_pending()) {
    EXPECT_FALSE(called);
    native_expire_next_timer_call();
  }
  EXPECT_TRUE(called);
  EXPECT_EQ(native_ticks - start, 24u * 20);
  EXPECT_EQ(transient_windows, 1);
}

TEST_F(PowerDomainTest, IsReadyAfterItsRampTime) {
  PowerDomain domain({kControl, 4}, {.on_mask = 1, .ramp_delay = 50, .ready_while_on = true});
  EXPECT_EQ(domain.start(), KSQ_ST_OK);
  domain.enable();
  EXPECT_FALSE(domain.is_ready());
  native_expire_next_timer_call();
  EXPECT_TRUE(domain.is_ready());
  domain.release();
  EXPECT_FALSE(domain.is_ready());

  domain.enable();
  domain.release();
  EXPECT_FALSE(native_is_timer_pending());  // a late timer would report a disabled domain as ready

  domain.enable_and_wait();
  EXPECT_TRUE(domain.is_ready());
  domain.release();
  power_state = KSQ_POWER_ON;
  domain.enable();
  EXPECT_TRUE(domain.is_ready());
}

TEST_F(PowerDomainTest, StopsTheImageIfADomainStaysOnBeyondItsLimit) {
  PowerDomain domain({kControl, 4}, {.on_mask = 1, .on_time_limit = 9000, .duty_limit = 25, .name = "DRAM"});
  EXPECT_EQ(domain.start(), KSQ_ST_OK);
  pass(3000);
  domain.enable();
  pass(1000);
  domain.release();  // the domain was on for 25 % of the time
  domain.enable();
  pass(1000);
  EXPECT_THROW(domain.release(), Stopped);

  EXPECT_EQ(domain.start(), KSQ_ST_OK);
  domain.enable();
  EXPECT_THROW(native_expire_next_timer_call(), Stopped);
  domain.set_watchdog_enabled(false);
  pass(1000);
  domain.release();
}

TEST_F(PowerDomainTest, ReportsItsStatus) {
  PowerDomain shown({kControl, 4}, kShown), plain({kControl, 4}, kPlain);
  EXPECT_EQ(shown.start(), KSQ_ST_OK);
  EXPECT_EQ(plain.start(), KSQ_ST_OK);
  u32 value = 99;
  status.ready_at = 2;
  EXPECT_EQ(_ksq_dev_control(&shown, KSQ_DOMAIN_READ_STATUS, reinterpret_cast<u64>(&value)), KSQ_ST_OK);
  EXPECT_EQ(value, 1u);
  EXPECT_EQ(_ksq_dev_control(&shown, KSQ_DOMAIN_IS_READY), KSQ_ST_OK);
  EXPECT_EQ(_ksq_dev_control(&plain, KSQ_DOMAIN_READ_STATUS, reinterpret_cast<u64>(&value)),
            KSQ_ST_UNKNOWN_STATE);
  EXPECT_EQ(value, 0u);
  EXPECT_EQ(_ksq_dev_control(&plain, KSQ_DOMAIN_IS_READY), KSQ_ST_NOT_READY);
  EXPECT_EQ(_ksq_dev_control(&plain, 23), KSQ_ST_NOT_SUPPORTED);
}
}  // namespace
