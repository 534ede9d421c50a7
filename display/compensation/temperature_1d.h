// Corrects the colours of the panel by the temperature of the whole panel or of its quarters.
#pragma once
#include "display/compensation/compensator.h"

class TemperatureCompensator1D final : public TemperatureCompensator {
 public:
  using Temperatures = std::array<s32, 4>;  // one for each quarter of the panel, in degrees (16.16)

  using TemperatureCompensator::TemperatureCompensator;

  void set_temperature(s32 degrees) override {
    set_region_temperatures({degrees, degrees, degrees, degrees});
  }
  void set_region_temperatures(const Temperatures& temperatures);
  const Temperatures& temperatures() const { return temperatures_; }
  s32 average_temperature() const;
  Temperatures clamped_temperatures() const;  // returns the temperatures, limited to the range of the table
  ColourGains lookup_region(u32 region) const { return table().lookup_interpolated(temperatures_[region]); }

  // The record that the host reads and writes. If the table has several rows, `page` selects one.
  GXVStatus get_record(TempCompRecord& record, GXV::BlockParameters page);
  GXVStatus set_record(const TempCompRecord& record, GXV::BlockParameters page);

 private:
  GXVStatus set_single_row(const TempCompRecord& record);
  GXVStatus set_grid_row(const TempCompRecord& record, u32 page);

  Temperatures temperatures_{};
  bool is_published_ = false;
};
