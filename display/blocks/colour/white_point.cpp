#include "display/blocks/colour/white_point.h"

#include <algorithm>

#include "display/library/log.h"

namespace GXV {
namespace {
constexpr u32 kMatrixRegister = 0x78010, kTemperatureLutRegister = 0x78160, kBacklightLutRegister = 0x78230;

// Registers for one axis of a grid: the upper bounds of its cells, and the reciprocals of their widths
struct GridAxisRegisters {
  u32 bounds, steps;
};
constexpr GridAxisRegisters kTemperatureGridAxes[] = {{0x78050, 0x780D8}, {0x78094, 0x7811C}};
constexpr GridAxisRegisters kUniformityGridAxes[] = {{0x782FC, 0x78384}, {0x78340, 0x783C8}};
constexpr u32 kTemperatureGridRegister = 0x7A000, kUniformityPlanesRegister = 0x7A510, kPlaneStride = 0x510;
constexpr u32 kUniformityValuesRegister = 0x7840C;
constexpr u32 kCellsPerSide = 18;
using GridCells = std::vector<u32>;

void write_axis(VelkoRegisterStream& stream, const GridAxisRegisters& registers,
                std::span<const u32> bounds) {
  constexpr u32 kOne = 0x10'0000, kStepMask = 0x1'FFFF;
  std::vector<u32> steps;
  u32 before = 0;
  for (const u32 bound : bounds) {
    steps.push_back(bound == before ? 0 : kOne / (bound - before) & kStepMask);
    before = bound;
  }
  stream.write(registers.bounds, bounds);
  stream.write(registers.steps, steps);
}

constexpr u32 kMatrixOffsets[] = {0, 1, 2, 12, 13, 14};
// The hardware represents an offset of 1.0 as 0x3FFFF.
ColourMatrix::Words convert_offsets_to_18_bits(ColourMatrix::Words words) {
  for (const u32 i : kMatrixOffsets) words[i] = static_cast<u32>(u64{words[i]} * 0x3'FFFF >> 30);
  return words;
}
}  // namespace

bool UPBlock_WPC_UC::did_boot() {
  uses_boot_grid_ = stream.read<TemperatureGain>().word & 1;
  panel_.uniformity.attach(uniformity_, uniformity_format());
  if (stream.read<Control>().by_place) read_back_uniformity();
  panel_.temperature.attach(temperature_);
  panel_.temperatures.attach(temperatures_);
  panel_.backlight.attach(backlight_);
  pipe.block_data.add<&UPBlock_WPC_UC::get_record>(5, *this);
  return true;
}

void UPBlock_WPC_UC::read_back_uniformity() {
  UniformityCompensator::Grid grid{.size = kCellsPerSide};
  stream.read(kUniformityValuesRegister, grid.values);
  for (const auto& [axis, registers] :
       {std::pair(&grid.columns, kUniformityGridAxes[0]), {&grid.rows, kUniformityGridAxes[1]}}) {
    axis->bounds.resize(kCellsPerSide - 1);
    stream.read(registers.bounds, axis->bounds);
  }
  for (u32 colour = 0; colour < 3; ++colour) {
    grid.planes[colour].resize(kCellsPerSide * kCellsPerSide);
    stream.read(kUniformityPlanesRegister + colour * kPlaneStride, grid.planes[colour]);
    for (u32& cell : grid.planes[colour]) cell <<= 9;  // converts from 13.19 to 4.28 format
  }
  panel_.uniformity.set_hardware_active(true);
  static_cast<void>(panel_.uniformity.set(true, std::move(grid)));
}

void UPBlock_WPC_UC::mark_changed(u32 changes) {
  changes_ |= changes;
  settings_changed = true;
  pipe.request_kpe();
}
bool UPBlock_WPC_UC::consume_change(PendingChange change) {
  const bool is_there = changes_ & change;
  changes_ &= ~u32{change};
  return is_there;
}

void UPBlock_WPC_UC::mark_all_registers_dirty() {
  changes_ = kAll;
  mode_ = TemperatureMode::none;
  last_control_ = kUnknownControlWord;
  UPBlock::mark_all_registers_dirty();
}

UPBlock_WPC_UC::TemperatureMode UPBlock_WPC_UC::temperature_mode() const {
  if (panel_.temperatures.is_active() && !uses_boot_grid_) return TemperatureMode::panel_parts;
  return panel_.temperature.is_active() ? TemperatureMode::whole_panel : TemperatureMode::none;
}

UPBlock_WPC_UC::Control UPBlock_WPC_UC::compute_control() const {
  Control control;
  control.converts = matrix_.is_needed();
  control.by_temperature = temperature_mode() != TemperatureMode::none;
  control.by_backlight = panel_.backlight.is_active();
  control.has_gains = control.by_temperature || control.by_backlight;
  control.by_place = panel_.uniformity.is_active();
  control.enabled = control.word != 0;
  return control;
}

GXVStatus UPBlock_WPC_UC::program_frame(const SwapRequest&, bool is_passthrough) {
  if (std::exchange(settings_changed, false)) {
    log_oversized_grid();
    wanted_.word = compute_control().word;
  }
  const Control control = is_passthrough ? Control{} : wanted_;
  if (std::exchange(last_control_, control.word) != control.word) stream.write(control);
  if (!control.enabled) return GXV_OK;
  if (std::exchange(needs_full_program, false)) stream.write(CounterHoldControl{held});
  if (consume_change(kSize)) {
    stream.write(ModeRegister{0});
    stream.write(FrameSize{pipe.height, pipe.width});
  }
  if (control.converts && (changes_ & kMatrix || matrix_.has_changed())) program_matrix();
  if (const TemperatureMode mode = temperature_mode(); std::exchange(mode_, mode) != mode)
    changes_ |= mode == TemperatureMode::panel_parts ? kTemperatureGrid | kPanelPartTemperatures
                                                     : kTemperatureTable | kPanelTemperature;
  if (mode_ == TemperatureMode::whole_panel) program_temperature();
  if (mode_ == TemperatureMode::panel_parts) program_temperature_grid();
  if (control.by_backlight) program_backlight();
  if (control.by_place) program_uniformity_grid();
  return GXV_OK;
}

ColourMatrix::Words UPBlock_WPC_UC::matrix_words() {
  // `compute` clears the matrix's own flag for changes, even if only the host reads the matrix. So `refresh_matrix`
  // first stores the change in `changes_`. Otherwise, the next frame would not write the new matrix.
  if (matrix_.has_changed()) refresh_matrix();
  return matrix_.compute().words({2, 30}, {4, 12}, {2, 30});
}

void UPBlock_WPC_UC::program_matrix() {
  stream.write(kMatrixRegister, convert_offsets_to_18_bits(matrix_words()));
  consume_change(kMatrix);
  const ColourMatrix& matrix = matrix_.compute();
  for (u32 i = 0; i < float_matrix_.size(); ++i)
    float_matrix_[i] = static_cast<double>(matrix.coefficient(i / 3, i % 3)) / ColourMatrix::kFixedPointOne;
  has_float_matrix_ = true;
}

// Programs a single temperature for the whole panel, as a position in the table, in sixteenths of the distance between
// two entries.
void UPBlock_WPC_UC::program_temperature() {
  if (consume_change(kTemperatureTable))
    stream.write(kTemperatureLutRegister, temperature_sampler_.sample(panel_.temperature.table()));
  if (!consume_change(kPanelTemperature)) return;
  const s32 place = temperature_index(panel_.temperature.average_temperature());
  stream.write(TemperatureGain{static_cast<u32>(place) << 1 | 1});
}

s32 UPBlock_WPC_UC::temperature_index(s32 temperature) const {
  return std::clamp(((temperature_sampler_.table_key_to_position(temperature) >> 13) + 1) >> 1, 0, 255);
}

void UPBlock_WPC_UC::program_temperature_grid() {
  if (consume_change(kTemperatureGrid)) {
    stream.write(kTemperatureLutRegister, temperature_sampler_.sample(panel_.temperatures.table()));
    for (const u32 axis : {0, 1})
      write_axis(stream, kTemperatureGridAxes[axis], panel_.temperatures.axis(axis));
  }
  if (!consume_change(kPanelPartTemperatures)) return;
  GridCells cells;
  for (u32 row = 0; row < kCellsPerSide; ++row)
    for (u32 column = 0; column < kCellsPerSide; ++column)
      cells.push_back(static_cast<u32>(temperature_index(panel_.temperatures.cell_temperature(column, row))));
  stream.write(kTemperatureGridRegister, cells);
  stream.write(TemperatureGain{0});
}

void UPBlock_WPC_UC::program_backlight() {
  const s32 last = panel_.backlight.table().keys().back();
  if (consume_change(kBacklightTable)) {
    backlight_sampler_.set_entry_spacing((static_cast<u32>(last) + 8) / 16);
    stream.write(kBacklightLutRegister, backlight_sampler_.sample(panel_.backlight.table()));
  }
  if (!consume_change(kBacklight)) return;
  constexpr s64 kMax = 0x3FF;
  const s64 position = backlight_sampler_.table_key_to_position(panel_.backlight.key());
  const s64 part = last ? (position << 16) / last : 0;
  stream.write(BacklightGain{static_cast<u32>(std::min(part * kMax >> 16, kMax))});
}

// Disables a grid with more cells than the hardware supports. Otherwise the hardware would use the previous content of
// its grid registers, which may make the picture black.
void UPBlock_WPC_UC::log_oversized_grid() {
  const u32 size = panel_.uniformity.grid().size;
  if (!panel_.uniformity.is_active() || size <= kCellsPerSide) return;
  log_error("GXV Uniformity compensator: Grid size mismatch (%d < %d)\n", kCellsPerSide, size);
  panel_.uniformity.set_enabled(false);
}

void UPBlock_WPC_UC::program_uniformity_grid() {
  if (!consume_change(kUniformity)) return;
  const auto& grid = panel_.uniformity.grid();
  const u32 distance = grid.values[1] - grid.values[0];
  const std::array<u32, 3> values{grid.values[0], grid.values[1],
                                  distance ? static_cast<u32>((u64{1} << 32) / distance) : 0};
  stream.write(kUniformityValuesRegister, values);
  for (const auto& [axis, registers] :
       {std::pair(&grid.columns, kUniformityGridAxes[0]), {&grid.rows, kUniformityGridAxes[1]}}) {
    stream.write(registers.bounds, axis->bounds);
    stream.write(registers.steps, axis->steps);
  }
  for (u32 colour = 0; colour < 3; ++colour) {
    GridCells cells(kCellsPerSide * kCellsPerSide);
    for (u32 i = 0; i < grid.size * grid.size; ++i)
      cells[i / grid.size * kCellsPerSide + i % grid.size] =
          static_cast<u32>(convert_fixed_point({13, 19}, grid.planes[colour][i], {4, 28}));
    stream.write(kUniformityPlanesRegister + colour * kPlaneStride, cells);
  }
}

// A partial update is only possible if no setting has changed and no correction depends on the position in the panel,
// because the hardware always starts such corrections at the top of the panel.
bool UPBlock_WPC_UC::is_ready(ActiveRegion&) {
  return !settings_changed && last_control_ == wanted_.word &&
         !(wanted_.enabled && (wanted_.by_place || mode_ == TemperatureMode::panel_parts));
}

u32 UPBlock_WPC_UC::read_status() { return stream.read<Status>().word; }

MatrixRecord UPBlock_WPC_UC::get_matrix_fixed() {
  const ColourMatrix::Words words = matrix_words();
  MatrixRecord record;
  for (u32 i = 0; i < record.size(); ++i) record[i] = s64{static_cast<s16>(words[i])} << 20;
  for (const u32 i : kMatrixOffsets) record[i] = s64{static_cast<s32>(words[i])} << 2;
  return record;
}

bool UPBlock_WPC_UC::get_float_matrix(std::array<double, 9>& matrix) const {
  if (has_float_matrix_) matrix = float_matrix_;
  return has_float_matrix_;
}

GXVStatus UPBlock_WPC_UC::set_enabled_by_host(bool on) {
  if (std::exchange(is_enabled_by_host_, on) != on) pipe.request_kpe();
  return GXV_OK;
}

GXVStatus UPBlock_WPC_UC::get_record(WhitePointRecord& record) {
  record = {.version = 4, .control = last_control_, .matrix = convert_offsets_to_18_bits(matrix_words())};
  return GXV_OK;
}

}  // namespace GXV
