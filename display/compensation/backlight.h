// Corrects the colours of the panel by the brightness of its backlight.
#pragma once
#include "display/compensation/compensator.h"

class BacklightCompensator final : public TableCompensator {
 public:
  using TableCompensator::TableCompensator;

  void update(u32 value) override;  // `value` is in nits (16.16); 0 is ignored
  void set_factor(u32 factor);      // sets a factor for the brightness (16.16); 0 is ignored
  bool load();

  s32 key() const;  // the brightness to look up, limited to the range of the table
  ColourGains lookup() const { return table().lookup_interpolated(key()); }
  GXVStatus get_record(BacklightCompRecord& record);

 private:
  const CompensationTable& table_for_test() const override;
  void changed();

  u32 value_ = 0, factor_ = 0x1'0000;
  bool is_measured_ = false;
};
