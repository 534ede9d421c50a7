// needs: sense/optical/algorithm_table.cpp kernel/scheduler kernel/threads
#include "sense/optical/modes.h"

#include <gtest/gtest.h>

#include "sense/optical/arbiter.h"
#include "sense/optical/front_end.h"
#include "sense/optical/switching/acquisition_mode.h"

namespace {
u32 wakes;
bool is_programmed;
}  // namespace

FrontEndState front_end_state() { return FrontEndState::idle; }
bool front_end_accepts_mode(u32) { return true; }
bool front_end_is_in_direct_mode() { return false; }
void front_end_wake() { ++wakes; }
bool hw_arbiter_pattern_update(optical_alg_desc*, u8) { return is_programmed = true; }
void hw_arbiter_release(optical_alg_desc*) {}
void hw_arbiter_reset(u32) {}
void hw_arbiter_discard_configuration() {}
CommStatus front_end_set_acquisition_mode(u8) { return CommStatus::ok; }
void front_end_allow_leds(bool) {}
void accel_svc_request_stop(u8) {}

namespace {
// The host's request can interrupt the front end's thread at any point, even while it handles the chip's data.
TEST(OpticalModes, ChangeOnlyOnTheFrontEndsThread) {
  constexpr u32 kBandPassMode = 7;
  static optical_alg_desc band_pass{.alg_id = 6};
  optical_alg_register(kHeartRateGroup, kPrimaryAlgorithmList, &band_pass);
  EXPECT_EQ(optical_request_mode(kHeartRateClient, kBandPassMode), CommStatus::ok);
  EXPECT_EQ(wakes, 1u);
  EXPECT_FALSE(is_programmed);

  u32 flags = 0;
  optical_mode_switch_start(&flags);
  EXPECT_TRUE(is_programmed);
  EXPECT_TRUE(optical_is_mode_switch_waiting());
  EXPECT_EQ(optical_clients[kHeartRateClient].current, 0u);
  optical_mode_switch_end(&flags);
  EXPECT_EQ(flags, kFrameStartsHeartRateMode);
  EXPECT_EQ(optical_clients[kHeartRateClient].current, kBandPassMode);
}
}  // namespace
