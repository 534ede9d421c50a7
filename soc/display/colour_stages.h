// Model of the display pipe's blocks that convert the blender's light for the panel. The colour manager converts it to
// the panel's colours, the white point block corrects it with the panel's calibration, and the PRC block encodes it and
// applies the panel's own curves, which can differ between adjacent pixels.
#pragma once
#include <optional>

#include "soc/display/colour_registers.h"
#include "soc/display/panel_grid.h"

namespace soc {

class ColourStages {
 public:
  explicit ColourStages(const RegisterStorage& registers);

  // Returns which of its two curves each colour uses at this pixel; bit n belongs to colour n.
  u32 curve_selection(u32 x, u32 y) const { return pattern_[y % 8 * 8 + x % 8]; }
  bool depends_on_position() const { return temperatures_ || !uniformity_.empty(); }
  u32 panel_pixel(const Light& light, u32 x, u32 y) const;  // returns the panel's pixel as 0x00RRGGBB

 private:
  void read_colour_manager(const RegisterStorage& registers);
  Light gains_at(u32 x, u32 y) const;
  void read_white_point(const RegisterStorage& registers);
  void read_panel_curves(const RegisterStorage& registers);

  std::optional<MatrixStage> matrix_, signal_matrix_;
  std::optional<CurveTables> gamma_, degamma_;
  std::optional<MatrixStage> white_matrix_;
  Light gains_{1, 1, 1};  // gains of each colour for temperature and backlight
  CurveTables temperature_gains_;
  std::optional<InterpolatedPanelGrid> temperatures_;  // the index into `temperature_gains_` at each position
  std::vector<InterpolatedPanelGrid> uniformity_;      // gains at each position, for each colour
  std::optional<CurveTables> encoding_;
  // The panel's two sets of curves; curve_selection() selects one for each pixel and colour.
  CurveTables panel_[2];
  std::array<u32, 64> pattern_{};
};

}  // namespace soc
