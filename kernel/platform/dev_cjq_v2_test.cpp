#include "kernel/platform/dev_cjq_v2.h"

#include <gtest/gtest.h>

#include <array>

#include "kernel/core/cpu.h"
#include "kernel/core/wait.h"
#include "kernel/devices/KSQ_device_methods.h"
#include "kernel/exceptions/exception.h"
#include "kernel/native/registers.h"
#include "kernel/power/power.h"
#include "soc/storage.h"

namespace {
u32 core_type, entered_state, deep_idle_mode;
int configured;
KSQ_crashlog_writer crash_writer;
bool truncated;
}  // namespace
ControlBlock KSQ_dev_cjq;
void (*_ksq_platform_wait_for_interrupt)();
bool _ksq_arch_wait_for_interrupt_retention() { return false; }
bool _ksq_arch_has_retention() { return true; }
u32 _ksq_arch_get_core_type() { return core_type; }
void _ksq_arch_configure_cpu() { ++configured; }
u32 _ksq_power_state_being_entered() { return entered_state; }
u32 _ksq_power_get_platform_mode() { return KSQ_PLATFORM_IDLE; }
u32 _ksq_power_deep_idle_mode() { return deep_idle_mode; }
bool _ksq_power_state_check(u32 state) { return state >= KSQ_POWER_NAP; }
KSQ_status _ksq_exception_append_handler(KSQ_exception_handler, KSQ_exception_scope) { return KSQ_ST_OK; }
u32 _ksq_cjq_serror_filter(_ksq_thread_context*, u32) { return KSQ_EXCEPTION_NOT_MINE; }
void _ksq_crashlog_truncated() { truncated = true; }
KSQ_status KSQ_crashlog_register_handler(u32, u32, KSQ_crashlog_writer writer, void*) {
  crash_writer = writer;
  return KSQ_ST_OK;
}

namespace {
constexpr u64 kWindow = 0x1000'0000, kControl = 0x15'0000, kMaySleep = u64{1} << 44, kDisabled = u64{1} << 37;

class ControlBlockTest : public testing::Test {
 protected:
  void start(u32 type) {
    core_type = type;
    device.methods = kControlBlockMethods;
    KSQ_dev_configure_mmio(&device, kWindow, 0x16'0000);
    EXPECT_EQ(_ksq_dev_control(&device, KSQ_DEV_INIT), KSQ_ST_OK);
  }
  u64 get(u64 offset) const { return model.get(offset, 8); }

  soc::RegisterStorage model;
  NativeRegisterWindow window{kWindow, 0x40'0000, model};
  ControlBlock device;
};

TEST_F(ControlBlockTest, PowersTheCoreDownOnlyForDeepSleepStates) {
  struct Case {
    u32 state, entered, mode;
    u64 control;
  };
  start(1);
  for (const Case& c : {Case{KSQ_POWER_NAP, KSQ_POWER_NAP, 0, kMaySleep},
                        {KSQ_POWER_SLEEP, KSQ_POWER_NAP, 0, kMaySleep},
                        {KSQ_POWER_SLEEP, KSQ_POWER_SLEEP, 2, kMaySleep},
                        {KSQ_POWER_SLEEP, KSQ_POWER_SLEEP, 0, kDisabled},
                        {KSQ_POWER_SLEEP_UNREACHABLE, KSQ_POWER_SLEEP_UNREACHABLE, 2, kDisabled}}) {
    entered_state = c.entered;
    deep_idle_mode = c.mode;
    ignore(_ksq_dev_control(&device, KSQ_DEV_IDLE, c.state));
    EXPECT_EQ(get(kControl), c.control) << c.state << " while entering " << c.entered;
    ignore(_ksq_dev_control(&device, KSQ_DEV_WAKE, c.state));
    EXPECT_EQ(get(kControl), 0u);
  }
}

TEST_F(ControlBlockTest, RestoresCoreSettingsAfterPowerDown) {
  struct Case {
    u32 type;
    u64 option_register, option;
  };
  for (const Case& c : {Case{7, 0x5'1838, 1u << 20}, {9, 0x5'1C18, u64{1} << 46}, {6, 0x5'1838, 0}}) {
    model = {};
    start(c.type);
    const int before = configured;
    for (const u32 position : {3, 5, 7, 9}) EXPECT_EQ(_ksq_dev_call(&device, position, 1), KSQ_ST_OK);
    EXPECT_EQ(_ksq_dev_call<bool>(&device, 10), c.option != 0);
    ignore(_ksq_dev_control(&device, KSQ_DEV_IDLE, KSQ_POWER_SLEEP_UNREACHABLE));
    model = {};
    ignore(_ksq_dev_control(&device, KSQ_DEV_WAKE, KSQ_POWER_SLEEP_UNREACHABLE));
    EXPECT_EQ(get(kControl), kMaySleep);
    EXPECT_EQ(get(0x12'0010), 1u);
    EXPECT_EQ(get(0x12'0008), 1u);
    EXPECT_EQ(get(c.option_register), c.option);
    EXPECT_EQ(configured, before + 1);
  }
  EXPECT_EQ(_ksq_dev_call(&device, 3, ~0u), KSQ_ST_OK);
  EXPECT_FALSE(_ksq_dev_call<bool>(&device, 4)) << "all ones mean no";
}

TEST_F(ControlBlockTest, SavesRegistersBeforeIdlingOnlyOnCoreType13) {
  start(12);
  EXPECT_EQ(_ksq_platform_wait_for_interrupt, nullptr);
  start(13);
  EXPECT_NE(_ksq_platform_wait_for_interrupt, nullptr);
}

TEST_F(ControlBlockTest, WritesItsStatusToTheCrashLog) {
  start(9);
  for (const u64 at : {0x14'0008, 0x14'0010, 0x14'0018, 0x5'2138, 0x5'2158, 0x5'2068}) model.set(at, at, 8);
  std::array<u64, 6> words{};
  EXPECT_EQ(crash_writer(&device, reinterpret_cast<u8*>(words.data()), 48), 48u);
  EXPECT_EQ(words, (std::array<u64, 6>{0x14'0008, 0x14'0010, 0x14'0018, 0x5'2138, 0x5'2158, 0}));
  EXPECT_EQ(crash_writer(&device, reinterpret_cast<u8*>(words.data()), 47), 0u);
  EXPECT_TRUE(truncated);
}
}  // namespace
