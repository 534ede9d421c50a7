#include "kernel/drivers/scm/serial_interface.h"

#include <gtest/gtest.h>

#include "kernel/devices/KSQ_device_methods.h"
#include "kernel/native/registers.h"
#include "soc/storage.h"

namespace {
struct SerialInterfaceTest : testing::Test {
  KSQ_status encode(const scm_serial_request& request) {
    return _ksq_dev_control(&device, KSQ_SCM_ENCODE, reinterpret_cast<u64>(&request), &block);
  }
  soc::RegisterStorage model;
  NativeRegisterWindow window{0x1000, 0x100, model};
  SerialInterface device{{0x1000, 0x100}};
  scm_serial_block block{};
};

TEST_F(SerialInterfaceTest, EncodesSettingsForTheHardware) {
  scm_serial_request request;
  scm_serial_defaults(&request);
  EXPECT_EQ(encode(request), KSQ_ST_OK);
  EXPECT_EQ(block, (scm_serial_block{0x5'6058, 3, 6, 0, 24'000, 0, 0, 24'000}));

  const struct {
    void (*change)(scm_serial_request&);
    u32 control, divisor;
  } cases[] = {
      {[](auto& r) { r.frame_mode = 0, r.word_width = 8; }, 0x4'6018, 6},
      {[](auto& r) { r.frame_mode = 1, r.sub_mode = 4, r.word_width = 16; }, 0x8'FFB8, 6},
      {[](auto& r) { r.clock_source = 1, r.option_a = 1; }, 0x5'205C, 3},
      {[](auto& r) { r.option_b = 1, r.option_c = 1, r.option_d = 1; }, 0xD'405A, 6},
      {[](auto& r) { r.control_bits = 0x81, r.frequency = 0; }, 0x5'60D9, 0},
  };
  for (const auto& [change, control, divisor] : cases) {
    scm_serial_request changed = request;
    change(changed);
    EXPECT_EQ(encode(changed), KSQ_ST_OK);
    EXPECT_EQ(block[0], control) << std::hex << block[0] << " for " << control;
    EXPECT_EQ(block[2], divisor);
  }
  for (void (*spoil)(scm_serial_request&) :
       {+[](scm_serial_request& r) { r.word_width = 24; }, +[](scm_serial_request& r) { r.clock_source = 2; },
        +[](scm_serial_request& r) {
          r.frame_mode = 1;
          r.sub_mode = 2;
        },
        +[](scm_serial_request& r) { r.option_a = 2; }, +[](scm_serial_request& r) { r.frame_mode = 3; }}) {
    scm_serial_request bad = request;
    spoil(bad);
    EXPECT_EQ(encode(bad), KSQ_ST_INVALID);
  }
}

TEST_F(SerialInterfaceTest, RestoresTheTransferTimeLimitAfterSleep) {
  EXPECT_EQ(_ksq_dev_control(&device, KSQ_DEV_INIT), KSQ_ST_OK);
  EXPECT_EQ(model.get(0x3C), 240'000u);
  EXPECT_EQ(_ksq_dev_control(&device, KSQ_DEV_RESET), KSQ_ST_OK);
  EXPECT_EQ(model.get(0), 12u);
  model.set(0x3C, 0);
  EXPECT_EQ(_ksq_dev_control(&device, KSQ_DEV_WAKE), KSQ_ST_OK);
  EXPECT_EQ(model.get(0x3C), 240'000u);
  for (const u32 unknown : {6, 7, 22}) EXPECT_EQ(_ksq_dev_control(&device, unknown), KSQ_ST_NOT_SUPPORTED);
}
}  // namespace
