// The last colour block. It encodes light for the panel and corrects it with the panel's own curves, which were
// measured at the factory. A pattern determines the polarity of each pixel.
#pragma once
// needs: display/blocks/colour/prc_data.cpp
#include <optional>

#include "display/block_base/block.h"
#include "display/blocks/colour/curves.h"
#include "display/blocks/colour/polarity_luts.h"
#include "display/blocks/colour/prc_records.h"
#include "display/colour/calibration_curve.h"

namespace GXV {

class UPBlock_PRC_v2 final : public UPBlock, public TransferCurveClient, public CurveCalibrationProvider {
 public:
  using UPBlock::UPBlock;

  bool did_boot() override;
  bool did_power_on() override;
  bool did_program_static() override;
  void did_stop() override;
  void mark_all_registers_dirty() override;
  GXVStatus program_frame(const SwapRequest&, bool is_passthrough) override;
  bool is_ready(ActiveRegion&) override { return !settings_changed && !needs_whole_panel_; }
  u32 read_status() override;

  void set_frame_size(u32 width, u32 height);
  // In normal mode, the display's own processor changes the tables, and the host must not.
  void set_normal_mode(bool on);
  void read_back_tables();  // stores copies of tables that only the registers contain
  bool regenerate_luts();   // recalculates the tables from the factory's data
  void request_rewrite() { settings_changed = true; }  // writes all tables again with the next frame

  void gamma_source_changed() override;
  void reference_changed() override;
  void flush_gamma() override { flush_engamma(); }
  void flush_engamma();

  Layout get_engamma_layout() const override;
  bool fill_sample_positions(std::span<double>) const override { return false; }

  // Tables and settings that the host reads and writes.
  GXVStatus get_LUTs(PrcCurves& record, BlockParameters indices);
  GXVStatus set_LUTs(const PrcCurves& record, BlockParameters indices);
  GXVStatus get_config(PrcSettings& record);
  GXVStatus set_config(const PrcSettings& record);

 private:
  union Control {
    static constexpr u32 offset = 0x7C004;
    u32 word = 0;
    Bit32<0> enabled;
    Bit32<3> encodes;
  };
  using ModeRegister = WordRegister<0x7C008>;
  using FrameSize = WordRegister<0x7C00C>;
  using PolarityPattern = WordRegister<0x7C010>;
  union Pair {
    static constexpr u32 offset = 0x7C110;
    u32 word = 0;
    Field32<0, 3> a;
    Field32<4, 7> b;
  };
  union Selectors {
    static constexpr u32 offset = 0x7C114;
    u32 word = 0;
    Field32<0, 1> first;
    Field32<2, 3> second;
    Field32<4, 5> third;
  };
  using Register7C118 = WordRegister<0x7C118>;
  union Register7C11C {
    static constexpr u32 offset = 0x7C11C;
    u32 word = 0;
    Field32<0, 7> g;
    Field32<8, 15> h;
  };
  using CounterHoldControl = WordRegister<0x7C124>;
  using Status = WordRegister<0x7C128>;

  bool generate_polarity_luts();
  void compute_engamma();
  void write_engamma();
  void program_settings();
  GXVStatus check(u32 version, const char* operation) const;
  GXVStatus check(BlockParameters indices, const char* operation) const;

  static constexpr u32 kEncodingWordCount = 1251, kTableXWordCount = 195, kTableYWordCount = 33;

  Control control_;  // set by the host, except the encoding, which depends on the picture
  std::array<u32, 64> polarity_pattern_{};
  Pair pair_;
  Selectors selectors_;
  Register7C118 register_7c118_;
  Register7C11C register_7c11c_;
  u32 mode_word_ = 0, size_ = 0;
  PolarityLuts polarity_luts_;
  std::optional<std::array<u32, kTableXWordCount>> table_x_;
  std::optional<std::array<u32, kTableYWordCount>> table_y_;
  std::vector<u32> encoding_;  // empty: must be calculated

  bool uses_boot_encoding_ = false;  // keeps the boot loader's encoding
  bool is_normal_mode_ = false;
  // Set by set_config() and at power-on. The next frame must then update the whole panel.
  bool needs_whole_panel_ = false;
  bool was_bypassed_ = false;
  // Whether the next frame must write the encoding, the settings and the size.
  bool needs_encoding_ = true, needs_settings_ = true, needs_size_ = true;
};

}  // namespace GXV
