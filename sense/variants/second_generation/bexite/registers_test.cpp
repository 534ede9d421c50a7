#include "sense/variants/second_generation/bexite/registers.h"

#include <gtest/gtest.h>

#include <vector>

namespace {
TEST(BexiteRegisters, AddingHeartRateSlotsPreservesSkinContactSettings) {
  bexite_pri_load_defaults();
  const auto second = [] {
    std::vector<u32> channels;
    const u32 first = bexite_regs.get(kBexiteSlotCount[0]);
    for (u32 i = first; i < first + 3; ++i)
      for (u32 half = 0; half < kBexitePhotodiodeHalvesCount; ++half)
        channels.push_back(bexite_regs.get(bexite_channel_field(i, half)));
    return channels;
  };
  const std::vector<u32> wanted{1, 2, 3, 4, 5, 6};
  ASSERT_EQ(bexite_pri_set_slot_count(1, 3), CommStatus::ok);
  for (u32 i = 0; i < wanted.size(); ++i) ignore(bexite_pri_set_channel_field(i / 2, i % 2, wanted[i]));
  for (const u32 count : {1u, 2u, 7u, 6u, 4u, 5u, 0u}) {
    ASSERT_EQ(bexite_pri_set_slot_count(0, count), CommStatus::ok);
    EXPECT_EQ(second(), wanted) << count;
  }
  EXPECT_EQ(bexite_pri_set_slot_count(0, 9), CommStatus::bad_argument);
  EXPECT_EQ(bexite_pri_set_slot_count(1, 5), CommStatus::bad_argument);
}

TEST(BexiteRegisters, ChangesAtAdjacentAddressesAreWrittenAsOneBlock) {
  bexite_pri_load_defaults();
  u16 list[100];
  EXPECT_TRUE(bexite_regs.write_update_commands(list).empty()) << "the chip has them";
  ignore(bexite_pri_set_period(0, 0x80));
  ignore(bexite_pri_set_period(1, 0x1234));
  ignore(bexite_pri_set_slot_level0(1, 0xAB));
  const auto words = bexite_regs.write_update_commands(list);
  EXPECT_EQ(std::vector(words.begin(), words.end()),
            (std::vector<u16>{0xB00C, 0x0080, 0x1234, 0xB704, 0xAB1D}));
}
}  // namespace
