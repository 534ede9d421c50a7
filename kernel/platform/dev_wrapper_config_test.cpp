#include "kernel/platform/dev_wrapper_config.h"

#include <gtest/gtest.h>

#include "kernel/devices/KSQ_device_methods.h"
#include "kernel/native/registers.h"
#include "soc/storage.h"

TEST(CoreWrapperConfiguration, WritesItsSettingsToTheHardwareAgainAfterWaking) {
  constexpr u64 kWindow = 0x1000'0000;
  soc::RegisterStorage model;
  const NativeRegisterWindow window(kWindow, 0x3000, model);
  CoreWrapperConfiguration device;
  device.methods = kWrapperConfigurationMethods;
  KSQ_dev_configure_mmio(&device, kWindow, 0x3000);
  const auto control = [&](u32 selector, u64 argument = 0, u64 result = 0) {
    return _ksq_dev_control(&device, selector, argument, reinterpret_cast<void*>(result));
  };

  model.set(0x40, 0x8000'0000);  // unknown bits must be preserved
  EXPECT_EQ(control(KSQ_DEV_INIT), KSQ_ST_OK);
  EXPECT_EQ(model.get(0x40), 0x800A'0401u);
  EXPECT_EQ(model.get(0x1000), 0x400u);
  EXPECT_EQ(model.get(0x2030), 0x6000'0001u);

  EXPECT_EQ(control(KSQ_WRAPPER_ENABLE, 0), KSQ_ST_OK);
  EXPECT_EQ(control(KSQ_WRAPPER_ENABLE, 1, 1), KSQ_ST_OK);
  EXPECT_EQ(control(KSQ_WRAPPER_IDLE_DELAY, 0x7F), KSQ_ST_OK);
  EXPECT_EQ(control(KSQ_WRAPPER_DIVIDER, 3), KSQ_ST_OK);
  EXPECT_EQ(model.get(0x40), 0x8003'7F00u);
  EXPECT_EQ(model.get(0x80), 1u);

  EXPECT_EQ(control(KSQ_DEV_IDLE), KSQ_ST_OK);
  for (const u64 reg : {0x40, 0x1000, 0x2030}) model.set(reg, 0);
  EXPECT_EQ(control(KSQ_DEV_WAKE), KSQ_ST_OK);
  EXPECT_EQ(model.get(0x40), 0x0003'7F00u);
  EXPECT_EQ(model.get(0x1000), 0x400u);
  EXPECT_EQ(control(99), KSQ_ST_NOT_SUPPORTED);
}
