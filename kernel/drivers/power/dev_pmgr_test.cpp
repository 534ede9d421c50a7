#include "kernel/drivers/power/dev_pmgr.h"

#include <gtest/gtest.h>

#include "kernel/devices/KSQ_device_methods.h"
#include "kernel/native/clock.h"
#include "kernel/native/registers.h"
#include "soc/power_manager.h"

namespace {
constexpr u64 kWindow = 0x1000'0000, kState = 0x100, kConfiguration = 0x200, kAuxiliary = 0x300;
constexpr PowerDevice kDevices[] = {
    {.id = 5, .configuration = kConfiguration, .power_state = kState, .auxiliary = kAuxiliary},
    {.id = 6, .power_state = kState + 8},
    {},
};
}  // namespace
PowerManager KSQ_dev_pmgr({kWindow, 0x1000}, kDevices);

namespace {
class PowerManagerTest : public testing::Test {
 protected:
  PowerManagerTest() { EXPECT_EQ(_ksq_pmgr_platform_init(), KSQ_ST_OK); }

  template <typename... Arguments>
  KSQ_status call(u32 position, Arguments... arguments) {
    return _ksq_dev_call(&KSQ_dev_pmgr, position, arguments...);
  }

  soc::PowerManager model{{{kState, kState + 8}}, {{kConfiguration, kConfiguration}}};
  NativeRegisterWindow window{kWindow, 0x1000, model};
};

TEST_F(PowerManagerTest, SetsAndReadsDeviceStates) {
  for (const u32 state : {KSQ_DEVICE_ON, KSQ_DEVICE_CLOCK_GATED, KSQ_DEVICE_OFF}) {
    u32 now = 99;
    EXPECT_EQ(_ksq_pmgr_set_target_state(5, state), KSQ_ST_OK);
    EXPECT_EQ(call(4, 5, &now), KSQ_ST_OK);
    EXPECT_EQ(now, state);
  }
  u32 state;
  model.set(kState, 0x70);
  EXPECT_EQ(call(4, 5, &state), KSQ_ST_UNKNOWN_STATE);
  EXPECT_EQ(state, KSQ_DEVICE_UNKNOWN);
  native_register_accesses = 0;
  EXPECT_EQ(_ksq_pmgr_set_target_state(5, 3), KSQ_ST_INVALID);
  EXPECT_EQ(native_register_accesses, 0u);
}

TEST_F(PowerManagerTest, RefusesUnknownDevicesAndMissingRegisters) {
  u32 value;
  PowerDevice device;
  EXPECT_EQ(call(4, 0, &value), KSQ_ST_NOT_FOUND);
  EXPECT_EQ(call(4, 7, &value), KSQ_ST_NOT_FOUND);
  EXPECT_EQ(call(18, 6, &value), KSQ_ST_BAD_STATE);
  EXPECT_EQ(call(25, 6, 1), KSQ_ST_BAD_STATE);
  EXPECT_EQ(_ksq_pmgr_find_device(6, &device), KSQ_ST_OK);
  EXPECT_EQ(device.power_state, kState + 8);
}

// `position` is the position of a method in the device's method table. This method writes the field, and the next
// method reads it.
TEST_F(PowerManagerTest, SettersAndGettersUseTheRightRegisterFields) {
  struct Case {
    u32 position;
    u64 reg;
    u32 value, word;
  };
  for (const Case& c : {Case{7, kState, 1, 1u << 28},
                        {9, kState, 1, 1u << 10},
                        {11, kState, 1, 1u << 13},
                        {17, kConfiguration, 1, 1u << 31},
                        {19, kConfiguration, 1, 1u << 12},
                        {21, kConfiguration, 15, 15u << 24},
                        {23, kConfiguration, 0x1F, 0x1F},
                        {25, kAuxiliary, 1, 1u << 31},
                        {27, kAuxiliary, 3, 3u << 28},
                        {29, kState, 1, 1u << 29},
                        {31, kConfiguration, 1, 1u << 29}}) {
    SCOPED_TRACE(c.position);
    model.set(c.reg, 0);
    EXPECT_EQ(call(c.position, 5, c.value), KSQ_ST_OK);
    EXPECT_EQ(model.get(c.reg), c.word);
    u32 value = 99;
    EXPECT_EQ(call(c.position + 1, 5, &value), KSQ_ST_OK);
    EXPECT_EQ(value, c.value);
    EXPECT_EQ(call(c.position, 5, 0), KSQ_ST_OK);
    EXPECT_EQ(model.get(c.reg), 0u);
  }
  EXPECT_EQ(call(21, 5, 16), KSQ_ST_INVALID);
}

TEST_F(PowerManagerTest, ReadingEventsClearsThemOnlyIfTheCallerAsksForIt) {
  u32 happened;
  model.raise_events(kState, 3);
  EXPECT_EQ(call(7, 5, 1), KSQ_ST_OK);
  EXPECT_EQ(call(13, 5, &happened, false), KSQ_ST_OK);
  EXPECT_EQ(happened, 1u);
  EXPECT_EQ(call(14, 5, &happened, true), KSQ_ST_OK);
  EXPECT_EQ(happened, 1u);
  EXPECT_EQ(model.get(kState), 1u << 28 | 1u << 8);
}

TEST_F(PowerManagerTest, ResetsDevicesForTheRequestedTime) {
  model.logs = true;
  const u64 start = native_ticks;
  EXPECT_EQ(call(16, 5, 100, true), KSQ_ST_OK);
  EXPECT_GE(native_ticks - start, 2400u);
  EXPECT_EQ(model.writes, (std::vector<soc::RegisterStorage::Write>{
                              {kState, 4, 1u << 31}, {kState, 4, 1u << 31 | 0xF}, {kState, 4, 0xFF}}));
}
}  // namespace
