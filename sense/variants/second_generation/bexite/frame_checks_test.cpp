#include "sense/variants/second_generation/bexite/frame_checks.h"

#include <gtest/gtest.h>

#include "sense/variants/second_generation/bexite/error_log.h"
#include "sense/variants/second_generation/bexite/registers.h"

// The external supply of an LED can cause harmless errors, which the chip marks with bit 8. Other errors restart it.
TEST(BexiteFrameChecks, ExcuseErrorsOfTheExternalSupply) {
  constexpr u32 kExcuse = 1 << 8, kHarmless = 1 << 15, kSerious = 1 << 10;
  const struct {
    bool has_external_led;
    u32 status;
    bool is_good;
  } kCases[] = {
      {false, 0, true},         {false, kHarmless, false},         {false, kHarmless | kExcuse, false},
      {true, kHarmless, false}, {true, kHarmless | kExcuse, true}, {true, kSerious | kExcuse, false},
  };
  for (const auto& [has_external_led, status, is_good] : kCases) {
    bexite_pri_load_defaults();
    ignore(bexite_pri_set_slot_count(0, 1));
    bexite_regs.set(bexite_led_supply_field(bexite_regs.get(bexite_led_selector_field(0))), has_external_led);
    static BexiteFrame frame;
    frame.words[kBexiteStatusWordIndex] = static_cast<u16>(status);
    EXPECT_EQ(bexite_check_status(frame), is_good) << has_external_led << ' ' << std::hex << status;
  }
}
