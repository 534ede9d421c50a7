#include "display/av/elements/audio.h"

#include <gtest/gtest.h>

#include "display/av/elements/channel_layout.h"

namespace {
TEST(AudioElement, CalculatesTheLinksSampleRateForCompressedFormats) {
  const struct {
    u32 format, rate;
    u32 link_rate;  // expected sample rate of the link; 0: not supported
  } cases[] = {{kAvAc3, 48'000, 48'000},
               {kAvEac3, 48'000, 192'000},
               {kAvTrueHdMat2, 48'000, 768'000},
               {kAvTrueHdMat1, 176'400, 705'600},
               {kAvTrueHdMat1, 64'000, 0},
               {kAvAtmosMat21, 32'000, 0},
               {kAvLinearPcm, 0, 0}};
  for (const auto& [format, rate, link_rate] : cases) {
    const auto element = PYXAVAudioElement::createCompressedAudioElement(format, rate, 8, true);
    ASSERT_EQ(static_cast<bool>(element), link_rate != 0) << format << ' ' << rate;
    if (!element) continue;
    EXPECT_EQ(element->audioData().sample_rate, link_rate);
    EXPECT_EQ(element->stream_sample_rate(), rate);
  }
  const auto normal = PYXAVAudioElement::createAudioElement(
      {.format = kAvEac3, .channels = 2, .sample_size = 16, .sample_rate = 192'000}, 0, 0, false);
  EXPECT_EQ(normal->stream_sample_rate(), 48'000u);
  EXPECT_EQ(normal->max_channel_count(), 8u);
}

TEST(ChannelLayout, AssignsSpeakersToChannels) {
  const struct {
    u32 channel_allocation, channels, active;
    std::array<u32, 8> speakers;
  } cases[] = {{0x00, 2, 2, {1, 3}},
               {0x02, 4, 3, {1, 3, 0, 2}},
               {0x04, 5, 3, {1, 3, 0, 0, 7}},
               {0x0C, 7, 5, {1, 3, 0, 0, 6, 8, 7}},
               {0x13, 8, 8, {1, 3, 11, 2, 6, 8, 9, 10}},
               {0x1F, 8, 8, {1, 3, 11, 2, 6, 8, 4, 5}},
               {0x28, 8, 7, {1, 3, 0, 2, 6, 8, 7, 17}},
               {0x2A, 8, 7, {1, 3, 0, 2, 6, 8, 7, 15}},
               {0x31, 8, 8, {1, 3, 11, 2, 6, 8, 12, 13}},
               {60, 0, 0, {}}};
  for (const auto& each : cases) {
    const auto element = PYXAVAudioChannelLayoutElement::createChannelLayoutElement(each.channel_allocation);
    EXPECT_EQ(element->layout().channels, each.channels) << each.channel_allocation;
    EXPECT_EQ(element->layout().active_channels, each.active) << each.channel_allocation;
    EXPECT_EQ(element->layout().speakers, each.speakers) << each.channel_allocation;
  }
  EXPECT_FALSE(PYXAVAudioChannelLayoutElement::createChannelLayoutElement(
      PYXAVAudioChannelLayoutElement::kNoChannelAllocation));
}
}  // namespace
