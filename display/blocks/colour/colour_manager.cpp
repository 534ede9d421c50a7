#include "display/blocks/colour/colour_manager.h"

#include "display/colour/conversions.h"
#include "display/colour/curve_lut.h"
#include "display/colour/screen_space.h"
#include "display/library/log.h"

namespace GXV {
namespace {
constexpr u32 kFixedPointOne = 0x10'0000;
constexpr LutKnot kGammaKnots[] = {{0, 0},
                                   {256, kFixedPointOne / 16},
                                   {384, kFixedPointOne / 8},
                                   {512, kFixedPointOne / 4},
                                   {640, kFixedPointOne / 2},
                                   {768, kFixedPointOne}};
constexpr LutLayout kGammaLayout{.samples = 769,
                                 .knots = kGammaKnots,
                                 .full_scale = 0x20'0000,
                                 .output_bits = 22,
                                 .table_register = 0x70000};
constexpr LutKnot kDegammaKnots[] = {{0, 0}, {512, kFixedPointOne}};
constexpr LutLayout kDegammaLayout{.samples = 513,
                                   .knots = kDegammaKnots,
                                   .full_scale = 0x3'FFFF,
                                   .output_bits = 18,
                                   .table_register = 0x7240C};
constexpr u32 kCalibratedDegammaMethod = 1;  // value of CMDegammaMethod that selects the calibration
constexpr ScreenColourSpace kWorkingSpace = kDisplayP3Space;
}  // namespace

bool UPBlock_ColorManager::did_boot() {
  pipe.block_data.add<&UPBlock_ColorManager::get_output_scale_record>(27, *this);
  return true;
}

void UPBlock_ColorManager::mark_all_registers_dirty() {
  last_control_ = kUnknownControlWord;
  is_bypassed_ = false;
  matrix_changed_ = signal_matrix_changed_ = gamma_changed_ = degamma_changed_ = true;
  UPBlock::mark_all_registers_dirty();
}

bool UPBlock_ColorManager::did_program_static() {
  // The hardware has lost the curve while it had no power. The provider of the curve does not necessarily write it
  // again, so it is written here.
  if (has_provider()) write_gamma();
  return true;
}

UPBlock_ColorManager::Control UPBlock_ColorManager::compute_control() const {
  Control control;
  if (pipe.is_bypassed) return control;
  if (signal_conversion_) control.encodes = control.converts_signal = control.decodes = 1;
  control.enabled = control.converts = control.word || needs_matrix();
  return control;
}

bool UPBlock_ColorManager::needs_matrix() const {
  return pipe.screen_space != kWorkingSpace || (matrix_handler_ && matrix_handler_->is_active());
}

GXVStatus UPBlock_ColorManager::program_frame(const SwapRequest&, bool is_passthrough) {
  if (is_passthrough) {
    if (!std::exchange(is_bypassed_, true)) stream.write(Control{0});
    return GXV_OK;
  }
  const Control control = compute_control();
  if (std::exchange(is_bypassed_, false) || control.word != last_control_) stream.write(control);
  last_control_ = control.word;
  if (!control.enabled) return GXV_OK;
  const bool is_full = std::exchange(needs_full_program, false);
  needs_restart_ &= is_full;  // a discarded frame is followed by a full one, which repeats the restart
  if (is_full) stream.write(CounterHoldControl{held});
  program_matrix(control);
  if (needs_restart_) stream.write(RestartControl{2});
  program_tables(control);
  return GXV_OK;
}

void UPBlock_ColorManager::program_matrix(Control control) {
  if (!control.converts || !std::exchange(matrix_changed_, false)) return;
  stream.write(Matrix::offset, export_matrix({2, 24}, {4, 12}, {2, 30}));
}

ColourMatrix UPBlock_ColorManager::compute_matrix() const {
  ColourMatrix matrix;
  ISS_to_sRGB(kWorkingSpace, matrix);
  if (matrix_handler_ && matrix_handler_->is_active()) matrix.append_conversion(matrix_handler_->get());
  sRGB_to_ideal(pipe.screen_space, matrix);
  return matrix;
}

void UPBlock_ColorManager::program_tables(Control control) {
  if (control.encodes && gamma_changed_ && has_own_encoding()) write_gamma();
  if (control.converts_signal && std::exchange(signal_matrix_changed_, false))
    program_signal_conversion_matrix();
  if (control.decodes && std::exchange(degamma_changed_, false))
    program_lut(stream, degamma_curve(), kDegammaLayout);
}

void UPBlock_ColorManager::program_signal_conversion_matrix() {
  ColourMatrix matrix;
  matrix.append_conversion(get_CSC(signal_conversion_));
  stream.write(SignalMatrix::offset, matrix.words({2, 21}, {4, 12}, {2, 21}));
}

void UPBlock_ColorManager::write_gamma() {
  program_lut(stream, encoding(), kGammaLayout);
  gamma_changed_ = false;
}

TransferCurve UPBlock_ColorManager::degamma_curve() const {
  if (degamma_method_ == kCalibratedDegammaMethod) {
    if (TransferCurve curve = calibration_curve(calibration_)) return curve;
    log_error("%s: Failed to get the cprov lut\n", "compute_degamma");
  }
  return srgb_decode;
}

bool UPBlock_ColorManager::is_ready(ActiveRegion&) {
  const Control control = compute_control();
  return control.word == last_control_ && !(control.converts && matrix_changed_) &&
         !(control.encodes && gamma_changed_) && !(control.converts_signal && signal_matrix_changed_) &&
         !(control.decodes && degamma_changed_);
}

u32 UPBlock_ColorManager::read_status() { return stream.read<Status>().word; }

GXVStatus UPBlock_ColorManager::on_property_changed(RuntimeProperty id, bool is_new) {
  if (!is_new) return GXV_OK;
  if (id == RuntimeProperty::blendOutCSCMethod) {
    output_csc_method_changed();
    return GXV_OK;
  }
  degamma_changed_ = true;
  return UPBlock::on_property_changed(id, is_new);
}

void UPBlock_ColorManager::register_matrix_handler(MatrixHandler& handler) {
  if (handler.index() != 1 && handler.index() != 2) {
    log_error("GXV::%s: Config error: unsupported mat ilk (%d).\n", __func__, handler.index());
    return;
  }
  if (handler.index() == 2) matrix_handler_ = &handler;
  handler.add_listener(*this);
  matrix_changed(handler.index());
}

void UPBlock_ColorManager::matrix_changed(u32 index) {
  matrix_changed_ |= index == 2;
  pipe.request_kpe();
}

void UPBlock_ColorManager::output_csc_method_changed() {
  signal_matrix_changed_ = true;
  pipe.request_kpe();
}

void UPBlock_ColorManager::set_output_scale(u32 scale) {
  output_scale_ = scale;
  pipe.request_kpe();
}

GXVStatus UPBlock_ColorManager::get_output_scale_record(OutputScaleRecord& record) {
  record.version = 1;
  record.reserved2 = 0;
  record.scale = output_scale_;
  return GXV_OK;
}

void UPBlock_ColorManager::gamma_source_changed() {
  gamma_changed_ = true;
  pipe.request_kpe();
}

void UPBlock_ColorManager::flush_gamma() {
  if (gamma_changed_) write_gamma();
}

}  // namespace GXV
