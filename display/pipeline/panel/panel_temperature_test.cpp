#include "display/pipeline/panel/panel_temperature.h"

#include <gtest/gtest.h>

#include <cmath>

#include "display/native/io_memory.h"
#include "display/native/pipe.h"
#include "kernel/native/chip.h"
#include "kernel/native/processor.h"

namespace {
constexpr s32 kDegree = 1 << 16;

// Offset of the register that contains the speed at which the coldest point of the panel wears; 32: normal speed.
constexpr u32 kWear = 0x92510;
double wear_at(double degrees) { return 32 / std::pow(0.6, (degrees - 30) / 10); }

struct PanelTemperature : testing::Test {
  PanelTemperature() {
    native_start_threads();
    pipe.width = 140;
    pipe.height = 30;
    burn_in.did_boot();
    burn_in.did_power_on();
    EXPECT_TRUE(burn_in.alloc_early_buffers());
    workloop.init("panel", 16384, 16);
    temperature.did_boot(workloop);
  }
  u32 wear() {
    EXPECT_EQ(burn_in.program_frame(*request, false), GXV_OK);
    return static_cast<u32>(pipe.registers.get(kWear));
  }

  NativeChip chip;
  NativePipe pipe;
  GXV::MatrixHandler matrix{0};
  PanelCompensation compensation{pipe, matrix};
  GXV::UPBlock_BICS_v4 burn_in{pipe};
  LateralLeakageHandler leakage{pipe};
  GXV::UPBlock_SWMPR settings{pipe};
  UPWorkloop workloop;
  GXV::PanelTemperature temperature{pipe, compensation, burn_in, leakage, settings};
  const Ref<GXV::SwapRequest> request = make<GXV::SwapRequest>();
};

TEST_F(PanelTemperature, AffectsTheBurnInEstimateEvenWithoutColourCorrection) {
  const auto warm_up = [&](s32 degrees) {
    const s32 each = degrees * kDegree;
    EXPECT_EQ(temperature.set_panel_temperatures({each, each, each, each}), GXV_OK);
  };
  EXPECT_EQ(wear(), 32u);
  warm_up(50);
  EXPECT_NEAR(wear(), wear_at(50), 1);
  EXPECT_EQ(pipe.properties.set(GXV::RuntimeProperty::temperatureCompensationEnable, false), GXV_OK);
  EXPECT_NEAR(wear(), wear_at(50), 1);
  warm_up(40);
  EXPECT_NEAR(wear(), wear_at(40), 1);
}
}  // namespace
