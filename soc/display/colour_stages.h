// What the blocks behind the blender make of its light: the colour manager leads it to the panel's colours, the white point
// block corrects it by what is known of the panel, and the PRC block encodes it and corrects it by the panel's own curves, of
// which neighbouring pixels may have different ones.
#pragma once
#include <optional>

#include "soc/display/colour_registers.h"
#include "soc/display/panel_grid.h"

namespace soc {

class ColourStages {
 public:
  explicit ColourStages(const Storage& registers);

  u32 polarities(u32 x, u32 y) const { return pattern_[y % 8 * 8 + x % 8]; }  // a bit for each colour
  bool differs_by_place() const { return temperatures_ || !uniformity_.empty(); }
  u32 show(const Light& light, u32 x, u32 y) const;  // 0x00RRGGBB on the panel

 private:
  void read_colour_manager(const Storage& registers);
  Light gains_at(u32 x, u32 y) const;
  void read_white_point(const Storage& registers);
  void read_panel_curves(const Storage& registers);

  std::optional<MatrixStage> matrix_, signal_matrix_;
  std::optional<CurveTables> gamma_, degamma_;
  std::optional<MatrixStage> white_matrix_;
  Light gains_{1, 1, 1};  // by temperature and backlight
  CurveTables temperature_gains_;
  std::optional<PanelGrid> temperatures_;  // places in that table
  std::vector<PanelGrid> uniformity_;      // gains of each colour
  std::optional<CurveTables> encoding_;
  CurveTables panel_[2];  // by polarity
  std::array<u32, 64> pattern_{};
};

}  // namespace soc
