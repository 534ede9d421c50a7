// Corrects the panel's colours by its temperature as a whole, or that of its quarters.
#pragma once
#include "display/compensation/compensator.h"

class TemperatureCompensator1D final : public TemperatureCompensator {
 public:
  using Temperatures = std::array<s32, 4>;  // degrees in 16.16

  using TemperatureCompensator::TemperatureCompensator;

  void set_temperature(s32 degrees) override {
    set_region_temperatures({degrees, degrees, degrees, degrees});
  }
  void set_region_temperatures(const Temperatures& temperatures);
  const Temperatures& temperatures() const { return temperatures_; }
  s32 average() const;
  Temperatures clamped_temperatures() const;  // to those that the table has
  Gains lookup_region(u32 region) const { return table().lookup_interpolated(temperatures_[region]); }

  // For the host; a page is a row of a table that has some.
  GXVStatus get_record(TempCompRecord& record, GXV::BlockParameters page);
  GXVStatus set_record(const TempCompRecord& record, GXV::BlockParameters page);

 private:
  GXVStatus set_plain(const TempCompRecord& record);
  GXVStatus set_grid(const TempCompRecord& record, u32 page);

  Temperatures temperatures_{};
  bool is_published_ = false;
};
