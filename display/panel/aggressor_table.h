// The possible data rates of the built-in panel's link in one video mode. Each rate has the frequency at which the link
// disturbs radios and the width of this noise.
#pragma once
#include <vector>

#include "kit/objects/collections.h"

class VelkoPYXMIPISACAggressorTable : public ZLKObject {
  KIT_CLASS(VelkoPYXMIPISACAggressorTable, ZLKObject);

 public:
  struct pllConfig {
    u32 pllP, pllN, pllM;
    bool operator==(const pllConfig&) const = default;
  };

  bool initWithCapacity(u32 capacity);
  // Returns false if the table is full.
  bool addRow(u64 link_rate, const pllConfig& pll, u64 aggressor, u32 noise_width);

  u32 getCapacity() const { return capacity_; }
  u32 getCount() const { return static_cast<u32>(link_rates_.size()); }
  u64 getLinkRate(u32 row) const { return link_rates_[row]; }
  const pllConfig& getPLLConfig(u32 row) const { return pll_[row]; }
  const u64* getAggressors() const { return aggressors_.data(); }
  const u32* getNoiseWidths() const { return noise_widths_.data(); }

  Ref<ZLKDictionary> copyRow(u32 row) const;  // null if there is no such row
  Ref<ZLKDictionary> copyDictionary() const;
  bool isEqualTo(const ZLKObject& other) const override;
  bool serialize(ZLKSerialize& output) override;

 private:
  u32 capacity_ = 0;
  std::vector<u64> link_rates_, aggressors_;  // Hz
  std::vector<u32> noise_widths_;             // Hz
  std::vector<pllConfig> pll_;
};

// Reads the tables from the data of a display. Returns null if the link has a fixed rate. Invalid data stop the image.
Ref<ZLKArray> read_aggressor_tables(const ZLKDictionary& display);
// Returns the table of a video mode.
VelkoPYXMIPISACAggressorTable& aggressor_table(const ZLKArray& tables, std::size_t mode);
