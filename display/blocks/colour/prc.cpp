#include "display/blocks/colour/prc.h"

#include <memory>

#include "display/library/log.h"
#include "display/platform/gxv_boot_args.h"

namespace GXV {
namespace {
constexpr u32 kPanelEncodingRegister = 0x7D000, kPolarityLutRegister = 0x7E38C, kTableXRegister = 0x7FBEC,
              kTableYRegister = 0x7FEF8;

// The samples are closest to each other in the dark, where the eye is most sensitive. Each word contains two samples,
// so the last sample is repeated to fill the last word.
constexpr LutKnot kPanelEncodingKnots[] = {
    {0, 0},          {128, 0x200},    {192, 0x400},     {256, 0x800},    {320, 0x1000},
    {384, 0x2000},   {448, 0x4000},   {512, 0x8000},    {576, 0x1'0000}, {640, 0x2'0000},
    {704, 0x4'0000}, {768, 0x8'0000}, {832, 0x10'0000}, {833, 0x10'0000}};
constexpr LutLayout kPanelEncodingLayout{.samples = 834,
                                         .is_packed = true,
                                         .knots = kPanelEncodingKnots,
                                         .full_scale = 0x4000,
                                         .output_bits = 15,
                                         .table_register = kPanelEncodingRegister};
constexpr u32 kCurveWordCount = 416;
}  // namespace

bool UPBlock_PRC_v2::did_boot() {
  pipe.block_data.add<&UPBlock_PRC_v2::get_LUTs, &UPBlock_PRC_v2::set_LUTs>(2, *this, {3, 5});
  pipe.block_data.add<&UPBlock_PRC_v2::get_config, &UPBlock_PRC_v2::set_config>(3, *this);
  generate_polarity_luts();
  control_.word = stream.read<Control>().word;
  control_.enabled = 1;
  uses_boot_encoding_ = gxv_boot_arg("gxv_prc_tunable_engamma", 0) != 0;
  mode_word_ = stream.read<ModeRegister>().word;
  size_ = stream.read<FrameSize>().word;
  stream.read(PolarityPattern::offset, polarity_pattern_);
  // The unused bits of these registers must be written as 0.
  pair_.word = stream.read<Pair>().word & 0xFF;
  selectors_.word = stream.read<Selectors>().word & 0x3F;
  register_7c118_.word = stream.read<Register7C118>().word & 0xFF;
  register_7c11c_.word = stream.read<Register7C11C>().word & 0xFFFF;
  return true;
}

bool UPBlock_PRC_v2::did_power_on() {
  needs_whole_panel_ = true;
  return UPBlock::did_power_on();
}

bool UPBlock_PRC_v2::did_program_static() {
  flush_engamma();
  return true;
}

// Stores the boot loader's tables, because the registers lose them when the block is switched off.
void UPBlock_PRC_v2::did_stop() {
  read_back_tables();
  Control stopped;
  stopped.encodes = 1;
  stream.write(stopped);
  request_rewrite();
}

void UPBlock_PRC_v2::mark_all_registers_dirty() {
  needs_encoding_ = needs_size_ = true;
  UPBlock::mark_all_registers_dirty();
}

GXVStatus UPBlock_PRC_v2::program_frame(const SwapRequest&, bool is_passthrough) {
  needs_whole_panel_ = false;
  const bool is_bypassed = is_passthrough || pipe.is_bypassed || is_colour_manager_last_stage();
  const bool bypass_changed = std::exchange(was_bypassed_, is_bypassed) != is_bypassed;
  const bool has_changes = std::exchange(settings_changed, false);
  needs_settings_ |= has_changes;
  if (needs_encoding_ && has_own_encoding()) flush_engamma();
  Control control = control_;
  control.encodes = !is_colour_manager_last_stage();
  if (is_bypassed) control.enabled = 0;
  if (has_changes || bypass_changed) stream.write(control);
  if (control.enabled) program_settings();  // otherwise the settings are not needed yet
  return GXV_OK;
}

void UPBlock_PRC_v2::program_settings() {
  if (std::exchange(needs_full_program, false)) stream.write(CounterHoldControl{held});
  if (std::exchange(needs_size_, false)) {
    stream.write(ModeRegister{mode_word_});
    stream.write(FrameSize{size_});
  }
  if (!std::exchange(needs_settings_, false)) return;
  stream.write(PolarityPattern::offset, polarity_pattern_);
  stream.write(pair_);
  stream.write(selectors_);
  stream.write(register_7c118_);
  stream.write(register_7c11c_);
  stream.write(kPolarityLutRegister, polarity_luts_.words());
  if (table_x_) stream.write(kTableXRegister, *table_x_);
  if (table_y_) stream.write(kTableYRegister, *table_y_);
}

u32 UPBlock_PRC_v2::read_status() { return stream.read<Status>().word; }

void UPBlock_PRC_v2::set_frame_size(u32 width, u32 height) {
  size_ = (width & 0xFFFF) | height << 16;
  needs_size_ = true;
}

void UPBlock_PRC_v2::set_normal_mode(bool on) {
  is_normal_mode_ = on;
  request_rewrite();
}

void UPBlock_PRC_v2::read_back_tables() {
  if (!control_.enabled) return;
  if (encoding_.empty() && uses_boot_encoding_) {
    encoding_.resize(kEncodingWordCount);
    stream.read(kPanelEncodingRegister, encoding_);
  }
  if (!table_x_) stream.read(kTableXRegister, table_x_.emplace());
  if (!table_y_) stream.read(kTableYRegister, table_y_.emplace());
}

// --- The panel's curves ---------------------------------------------------------------------------------------------

bool UPBlock_PRC_v2::regenerate_luts() {
  const bool is_measured = generate_polarity_luts();
  request_rewrite();
  return is_measured;
}

bool UPBlock_PRC_v2::generate_polarity_luts() {
  constexpr const char* kKey = "gamma-calibration-lut";
  constexpr u32 kHeader = 4;
  constexpr u8 kVersion = 2;
  const auto curves = std::make_unique<PanelResponseCurves>();
  bool is_measured = false;
  const std::vector<u8> data = pipe.read_host_product_property(kKey);
  if (data.empty()) {
    log_error("Expected key %s not found\n", kKey);
  } else if (data.size() < kHeader) {
    log_error("%s: PRC Calib Data too short @ %zx bytes\n", __func__, data.size());
  } else if (data[1] == kVersion) {
    is_measured = HuffmanDecoder::decompress(std::span(data).subspan(kHeader), *curves);
    if (!is_measured) log_error("%s: PRC Calib Data decode failure\n", __func__);
  }
  if (!is_measured) set_identity_curves(*curves);
  polarity_luts_.set_all_curves(*curves);
  return is_measured;
}

// --- The encoding ---------------------------------------------------------------------------------------------------

void UPBlock_PRC_v2::compute_engamma() {
  const CurveLut samples = sample_curve_to_lut(encoding(), kPanelEncodingLayout);
  CurveLut curve(samples.begin(), samples.begin() + kCurveWordCount);
  constexpr u32 kOne = 0x4000, kMaxEntry = kOne - 1;  // table entries have 14 bits, except the last one
  for (u32& word : curve) {
    const u32 even = std::min(word & 0xFFFF, kMaxEntry), odd = std::min(word >> 16, kMaxEntry);
    word = even | odd << 16;
  }
  encoding_.clear();
  for (u32 channel = 0; channel < 3; ++channel) encoding_.insert(encoding_.end(), curve.begin(), curve.end());
  encoding_.insert(encoding_.end(), 3, samples[kCurveWordCount] & 0x7FFF);
}

void UPBlock_PRC_v2::write_engamma() {
  stream.write(kPanelEncodingRegister, encoding_);
  needs_encoding_ = false;
}

void UPBlock_PRC_v2::flush_engamma() {
  if (!needs_encoding_) return;
  if (encoding_.empty() && !uses_boot_encoding_) compute_engamma();
  if (!encoding_.empty()) write_engamma();
}

void UPBlock_PRC_v2::gamma_source_changed() {
  reference_changed();
  if (needs_encoding_) pipe.request_kpe();
}

void UPBlock_PRC_v2::reference_changed() {
  if (uses_boot_encoding_) return;
  encoding_.clear();
  needs_encoding_ = true;
}

CurveCalibrationProvider::Layout UPBlock_PRC_v2::get_engamma_layout() const {
  return {kPanelEncodingKnots, kCurveWordCount};
}

}  // namespace GXV
