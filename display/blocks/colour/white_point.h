// Corrects the light by the properties of the panel: its white point, its temperature, its backlight and the
// differences between its parts.
#pragma once
#include "display/blocks/colour/white_point_matrix.h"
#include "display/compensation/panel_compensation.h"
#include "display/compensation/sampler.h"

namespace GXV {

class UPBlock_WPC_UC final : public UPBlock {
 public:
  UPBlock_WPC_UC(PipeServices& pipe, PanelCompensation& panel) : UPBlock(pipe), panel_(panel) {}

  bool did_boot() override;
  void will_power_off() override { has_float_matrix_ = false; }
  void mark_all_registers_dirty() override;
  GXVStatus program_frame(const SwapRequest&, bool is_passthrough) override;
  bool is_ready(ActiveRegion&) override;
  u32 read_status() override;

  // Called by the compensators of the panel when a table or a value to look up has changed. The next frame applies the
  // changes.
  void temperature_1d_reconfigure() { mark_changed(kTemperatureTable | kPanelTemperature); }
  void temperature_1d_refresh() { mark_changed(kPanelTemperature); }
  void temperature_2d_reconfigure() { mark_changed(kTemperatureGrid | kPanelPartTemperatures); }
  void temperature_2d_refresh() { mark_changed(kPanelPartTemperatures); }
  void backlight_reconfigure() { mark_changed(kBacklightTable | kBacklight); }
  void backlight_refresh() { mark_changed(kBacklight); }
  void uniformity_changed() { mark_changed(kUniformity); }
  // Format for the reciprocals of the widths of the uniformity grid's cells.
  static constexpr FixedPointFormat uniformity_format() { return {12, 20}; }

  WPMatrixHandler& matrix() { return matrix_; }
  // Returns the matrix with the precision of the hardware.
  MatrixRecord get_matrix_fixed();
  bool get_float_matrix(std::array<double, 9>& matrix) const;  // returns false if there is none

  struct WhitePointRecord {
    u32 version, control;
    u8 reserved[516];
    ColourMatrix::Words matrix;
    u8 reserved2[900];
  };
  GXVStatus get_record(WhitePointRecord& record);

  // Stores a switch that the host sets. The switch has no effect on the picture; a change only requests a new frame.
  GXVStatus set_enabled_by_host(bool on);

 private:
  union Control {
    static constexpr u32 offset = 0x78004;
    u32 word = 0;
    Bit32<0> enabled;
    Bit32<1> converts;
    Bit32<2> has_gains;
    Bit32<3> by_temperature;
    Bit32<4> by_backlight;
    Bit32<5> by_place;
  };
  using ModeRegister = WordRegister<0x78008>;
  using FrameSize = HalfwordPairRegister<0x7800C>;
  using TemperatureGain = WordRegister<0x7804C>;
  using BacklightGain = WordRegister<0x7822C>;
  using CounterHoldControl = WordRegister<0x78418>;
  using Status = WordRegister<0x7841C>;

  enum class TemperatureMode : u8 { none, whole_panel, panel_parts };

  enum PendingChange : u32 {  // changes that the hardware has not received yet
    kSize = 1 << 0,
    kMatrix = 1 << 1,
    kTemperatureTable = 1 << 2,
    kPanelTemperature = 1 << 3,
    kTemperatureGrid = 1 << 4,
    kPanelPartTemperatures = 1 << 5,
    kBacklightTable = 1 << 6,
    kBacklight = 1 << 7,
    kUniformity = 1 << 8,
    kAll = (1 << 9) - 1
  };
  void mark_changed(u32 changes);
  // Returns whether `change` must be written to the hardware, and marks it as written.
  bool consume_change(PendingChange change);
  void refresh_matrix() { changes_ |= kMatrix; }

  TemperatureMode temperature_mode() const;
  Control compute_control() const;
  ColourMatrix::Words matrix_words();
  void program_matrix();
  void program_temperature();
  void program_temperature_grid();
  void program_backlight();
  void log_oversized_grid();
  void program_uniformity_grid();
  void read_back_uniformity();
  // Returns the position of a temperature in the hardware's table.
  s32 temperature_index(s32 temperature) const;

  PanelCompensation& panel_;
  WPMatrixHandler matrix_{pipe, settings_changed};
  using Self = UPBlock_WPC_UC;
  CompensatorClientAdapter<Self, &Self::temperature_1d_reconfigure, &Self::temperature_1d_refresh>
      temperature_{*this};
  CompensatorClientAdapter<Self, &Self::temperature_2d_reconfigure, &Self::temperature_2d_refresh>
      temperatures_{*this};
  CompensatorClientAdapter<Self, &Self::backlight_reconfigure, &Self::backlight_refresh> backlight_{*this};
  CompensatorClientAdapter<Self, &Self::uniformity_changed> uniformity_{*this};
  GainSampler temperature_sampler_{4 << 16}, backlight_sampler_;
  std::array<double, 9> float_matrix_{};
  TemperatureMode mode_ = TemperatureMode::none;
  Control wanted_;  // the control word for the current settings
  u32 last_control_ = kUnknownControlWord;
  u32 changes_ = kAll;
  bool has_float_matrix_ = false;
  bool is_enabled_by_host_ = false;
  // Whether the boot loader has set up a single temperature for the whole panel. Then the block never corrects the
  // parts of the panel separately.
  bool uses_boot_grid_ = false;

  static constexpr u32 kUnknownControlWord = 1u << 31;
};

}  // namespace GXV
