// needs: sense/variants/first_generation/skin_contact
#include <gtest/gtest.h>

#include "kernel/native/stopped.h"
#include "sense/optical/gain_control/leds.h"
#include "sense/skin_contact/contact/ferrane.h"
#include "sense/skin_contact/contact/generation.h"

FerraneSettings ferrane_settings;
u32 hw_arbiter_slot_bit(u32, u32) { return 0; }
void agc_client_enable(u32, u32) {}
s32 hw_arbiter_led_angle(u32, u32, s32 value) { return 2 * value; }

namespace {
constexpr u16 kSkinSample = sample_code(22, 1);

ContactFrame measure(const OpticalSample& sample) {
  FrameSection head{};
  FrameContext context{};
  return contact_extract_frame({.head = head,
                                .samples = {&sample, 1},
                                .codes = {&kSkinSample, 1},
                                .motion = {},
                                .requests = 0,
                                .context = context},
                               false);
}

TEST(SkinMeasuring, ComputesTheAmplitudeOfModulatedLight) {
  const ContactFrame plain = measure({.type = 2, .value = 3, .second_type = 4, .second_value = 40});
  EXPECT_EQ(plain.light.lit, 40);
  EXPECT_EQ(plain.light.dark, 3);
  const ContactFrame modulated = measure({.type = 7, .value = 30, .second_type = 17, .second_value = 40});
  EXPECT_EQ(modulated.light.lit, 100);
  EXPECT_EQ(modulated.light.dark, 0);
}

TEST(SkinMeasuring, NewPhotodiodeSelectionAppliesWhenSkinDetectionRestarts) {
  OpticalSample sample{.type = 2, .second_type = 4};
  ferrane_settings.contact.first_photodiode = 1;
  EXPECT_EQ(measure(sample).content, ContactFrame::kMeasured);
  sample.status = kFrameStartsFerraneMode;
  EXPECT_EQ(measure(sample).content, ContactFrame::kNothing);
  ferrane_settings.contact.first_photodiode = 0;
  EXPECT_EQ(measure(sample).content, ContactFrame::kMeasured);
}

TEST(SkinMeasuring, StopsTheImageOnImpossibleSamples) {
  EXPECT_THROW(measure({.type = 7, .second_type = 14}), Stopped);
  EXPECT_THROW(measure({.type = 7, .second_type = 21}), Stopped);
  EXPECT_THROW(measure({.type = 2, .second_type = 15}), Stopped);
}
}  // namespace
