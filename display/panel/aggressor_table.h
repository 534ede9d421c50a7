// The rates at which the link can run, each with the frequency at which it disturbs radios and how widely. There is a
// table for each video mode.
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
  bool addRow(u64 link_rate, const pllConfig& pll, u64 aggressor, u32 noise_width);  // false: it is full

  u32 getCapacity() const { return capacity_; }
  u32 getCount() const { return static_cast<u32>(link_rates_.size()); }
  u64 getLinkRate(u32 row) const { return link_rates_[row]; }
  const pllConfig& getPLLConfig(u32 row) const { return pll_[row]; }
  const u64* getAggressors() const { return aggressors_.data(); }
  const u32* getNoiseWidths() const { return noise_widths_.data(); }

  Ref<ZLKDictionary> copyRow(u32 row) const;  // null: there is none
  Ref<ZLKDictionary> copyDictionary() const;
  bool isEqualTo(const ZLKObject& other) const override;
  bool serialize(ZLKSerialize& output) override;

 private:
  u32 capacity_ = 0;
  std::vector<u64> link_rates_, aggressors_;  // Hz
  std::vector<u32> noise_widths_;             // Hz
  std::vector<pllConfig> pll_;
};

// From the data of a display; null: its link has one rate. What is wrong with them stops the image.
Ref<ZLKArray> read_aggressor_tables(const ZLKDictionary& display);
VelkoPYXMIPISACAggressorTable& aggressor_table(const ZLKArray& tables, std::size_t mode);  // one of them
