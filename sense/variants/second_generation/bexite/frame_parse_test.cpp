#include "sense/variants/second_generation/bexite/frame_parse.h"

#include <gtest/gtest.h>

namespace {
void put(BexiteFrame& frame, u32 number, const BexiteSampleWord& sample) {
  std::memcpy(&frame.words[kBexiteFirstSampleWordIndex + 4 * number], &sample.word, sizeof sample.word);
}

// The chip's second resource, which measures the skin contact, is slower than the first one, which measures the heart
// rate. Most frames therefore contain no skin-contact samples. If the first frame after a change of the settings has
// none, the next skin-contact samples must still be reported with the changed settings.
TEST(BexiteFrameParse, StoresSkinContactSettingsUntilSamplesArrive) {
  constexpr u32 kGainCode = 5;
  bexite_pri_load_defaults();
  for (u32 resource = 0; resource < kBexiteResourceCount; ++resource)
    ASSERT_EQ(bexite_pri_set_slot_count(resource, 2), CommStatus::ok);
  ASSERT_EQ(bexite_pri_set_channel_field(3, 0, kGainCode), CommStatus::ok);

  BexiteFrame frame{};
  BexiteSampleWord first{};
  first.value = 1;
  first.is_configured = 1;
  put(frame, 0, first);
  bexite_pri_frame_parse(&frame, false);
  EXPECT_EQ(bexite_record.resources[1].slots, 0);

  first.is_configured = 0;
  BexiteSampleWord second = first;
  second.resource = 1;
  second.slot = 1;
  put(frame, 0, first);
  put(frame, 1, second);
  bexite_pri_frame_parse(&frame, false);
  EXPECT_EQ(bexite_record.samples[1].channel, kGainCode);
  EXPECT_EQ(bexite_record.resources[1].slots, 2);

  ASSERT_EQ(bexite_pri_set_slot_count(1, 0), CommStatus::ok);
  bexite_pri_frame_parse(&frame, false);
  EXPECT_EQ(bexite_record.resources[1].slots, 2) << "the chip has not taken that over";
}
}  // namespace
