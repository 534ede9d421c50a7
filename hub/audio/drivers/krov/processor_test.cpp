#include "hub/audio/drivers/krov/processor.h"

#include <gtest/gtest.h>

#include "hub/audio/drivers/krov/composite.h"
#include "hub/audio/drivers/krov/firmware.h"
#include "hub/audio/drivers/krov/haptic_stream.h"
#include "hub/framework/profile/profiler.h"
#include "hub/native/audio_registers.h"
#include "hub/native/interrupt_line.h"
#include "kernel/native/stopped.h"

static IoStatus loaded = IoStatus::ok;
IoStatus krov::load(Bytes, u64) { return loaded; }
Profiler* HMX_profiler_get(u32) { return nullptr; }
void HMX_profile_event11(Profiler*, u32, u32, u32, u32, u32, u32) {}

namespace {
constexpr std::array<std::byte, 4> kFirmware{};

u32 level(ClockBlockId domain) {
  return registers[{AudioRegisterWindow::power_manager, clock_block_descriptor(domain).offset}] & 0xF;
}

struct AudioProcessor : testing::Test {
  AudioProcessor() {
    registers[{AudioRegisterWindow::krov_memory, 0xF0'0008}] = 1;
    stuck = 0;
    loaded = IoStatus::ok;
  }
  ~AudioProcessor() override {
    EXPECT_FALSE(control.is_on());
    for (const ClockBlockId domain :
         {ClockBlockId::krov, ClockBlockId::mca0, ClockBlockId::ashm, ClockBlockId::afab})
      EXPECT_EQ(level(domain), 0u);
    EXPECT_EQ(line_users, 0);
  }

  krov::AudioProcessorControl& control = krov::audio_processor_control;
};

TEST_F(AudioProcessor, RejectsStartStepsInTheWrongOrder) {
  EXPECT_EQ(control.enable(true), IoStatus::not_found);
  EXPECT_EQ(control.enableSyncClocks(true), IoStatus::not_found);
  EXPECT_EQ(control.reset(), IoStatus::bad_argument);
  ASSERT_EQ(control.configure(kFirmware), IoStatus::ok);
  EXPECT_EQ(control.configure(kFirmware), IoStatus::not_found);
  EXPECT_EQ(control.enable(false), IoStatus::bad_argument) << "that is a reset";
  ASSERT_EQ(control.enable(true), IoStatus::ok);
  EXPECT_EQ(control.enable(true), IoStatus::not_found);
  ASSERT_EQ(control.enableSyncClocks(true), IoStatus::ok);
  EXPECT_TRUE(haptic_stream.isDataStarted() && haptic_stream.isSyncClocksEnabled() &&
              krov::composite.isEnabled());
  EXPECT_EQ(control.reset(), IoStatus::ok);
}

TEST_F(AudioProcessor, LeavesNothingOnIfTheStartFails) {
  loaded = IoStatus::invalid_image;
  EXPECT_EQ(krov::start(kFirmware), IoStatus::invalid_image);
  EXPECT_EQ(krov::start({}), IoStatus::not_ready);
  loaded = IoStatus::ok;
  stuck = clock_block_descriptor(ClockBlockId::mca0).offset;
  EXPECT_EQ(krov::start(kFirmware), IoStatus::timed_out);
}

// The stream's clock generator may have other users, and must then stay on when one user stops it.
TEST_F(AudioProcessor, SharedClockStaysOnWhileTheProcessorNeedsIt) {
  ASSERT_EQ(haptic_stream.enableClockGen(true), IoStatus::ok);
  ASSERT_EQ(control.configure(kFirmware), IoStatus::ok);
  ASSERT_EQ(haptic_stream.enableClockGen(false), IoStatus::ok);
  EXPECT_TRUE(haptic_stream.isClockGenEnabled());
  EXPECT_EQ(control.reset(), IoStatus::ok);
  EXPECT_FALSE(haptic_stream.isClockGenEnabled());
}

TEST_F(AudioProcessor, StopsTheImageOnAFailureInDebugMode) {
  loaded = IoStatus::invalid_image;
  control.setIsDebugEnabled(true);
  EXPECT_THROW(ignore(control.configure(kFirmware)), Stopped);
  control.setIsDebugEnabled(false);
  loaded = IoStatus::ok;
  registers.clear();
}
}  // namespace
