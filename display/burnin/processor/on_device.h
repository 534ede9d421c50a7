// The variant of the burn-in processor that stores the history in the firmware's memory and performs all calculations
// itself. A saved history has one word for each sample or block of samples, ordered by colour and row.
#pragma once
#include <vector>

#include "display/burnin/processor/processor.h"

class OnDeviceBicProcessor final : public BICProcessor {
 public:
  bool supports_scale(BicSubsampling scale) override { return scale.is_supported(); }
  u32 history_bytes(BicSubsampling scale) const override;

 private:
  GXVStatus run_init(const Command& command) override;
  GXVStatus run_update(const Command& command) override;
  BicResult run_gain_calculation(const Command& command) override;
  BicResult run_history_export(const Command& command) override;
  GXVStatus create_bim_report(BimRecord& output) override;
  GXVStatus create_tbim_report(TbimRecord& output) override;

  struct BlockGrid {
    u32 width, height;
    u32 count() const { return width * height; }
  };
  bool alloc_history();  // returns false if there is not enough memory
  BlockGrid blocks(u32 channel, BicSubsampling scale) const;
  void import_channel(u32 channel, BicSubsampling scale, std::span<const u32> saved);
  void export_channel(u32 channel, BicSubsampling scale, std::span<u32> saved) const;
  BicSamples samples(u32 channel) const;
  BicSamples samples(u32 channel, const BicRegion& region) const;

  std::array<std::unique_ptr<u32[]>, 3> history_;
};
