// Counts the colours of the picture while the statistics are needed: a histogram for each colour and three values for
// the whole picture.
#pragma once
#include "display/block_base/block.h"

namespace GXV {

struct PictureHistogram {
  static constexpr u32 kBinCount = 256;

  u32 version;
  u32 bins[kBinCount][3];  // red, green and blue
  u32 count;
  // 1: counted at the output of the blender; 0: at the output to the panel.
  u8 is_before_panel;
  u8 reserved[3];
};
static_assert(sizeof(PictureHistogram) == 3084);

class UPBlock_CDFD_v1 final : public UPBlock {
 public:
  using UPBlock::UPBlock;

  bool did_power_on() override;
  void mark_all_registers_dirty() override;
  GXVStatus program_frame(const SwapRequest&, bool is_passthrough) override;
  bool is_ready(ActiveRegion& region) override;

  void request_histogram(bool on);  // applied with the next frame
  bool is_histogram_requested() const { return is_requested_; }
  // The histogram is enabled if this function or request_histogram() requests it.
  void request_histogram_for_measurement(bool on);
  void configure_hw();  // applies the settings immediately
  bool stats_available() const { return true; }
  void get_histogram(PictureHistogram& histogram) const;
  // `light` contains the light of each signal value. Returns the total light of each colour in the picture. All numbers
  // have 31 fractional bits.
  static constexpr double kMaxLuminance = 0x1p31;
  std::array<u64, 3> weighted_sums(const std::array<u32, PictureHistogram::kBinCount>& light) const;
  std::array<u8, 3> get_stats() const;  // returns the brightness of each colour

 private:
  bool is_on() const { return is_requested_ || is_measuring_; }
  u32 control() const;
  template <typename Write>
  void program(Write write);

  Property<RuntimeProperty::statsTapPoint> tap_point_{pipe.properties, *this, 1};
  bool is_requested_ = false, is_measuring_ = false, needs_geometry_ = true;
};

}  // namespace GXV
