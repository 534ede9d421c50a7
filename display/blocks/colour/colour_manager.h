// The colour manager converts the linear colours of the blender to those of the panel. Optionally, it also encodes them
// with a transfer curve, applies a second matrix to the encoded values and decodes them again. BlendOutputCSCMethod
// selects the second matrix.
#pragma once
#include "display/block_base/block.h"
#include "display/blocks/colour/curves.h"
#include "display/colour/calibration_curve.h"
#include "display/colour/matrix_handler.h"

namespace GXV {

class UPBlock_ColorManager final : public UPBlock, MatrixHandler::Listener, public TransferCurveClient {
 public:
  UPBlock_ColorManager(PipeServices& pipe, const CurveCalibrationProvider& calibration)
      : UPBlock(pipe), calibration_(calibration) {}

  bool did_boot() override;
  bool did_program_static() override;
  void will_power_off() override { needs_restart_ = true; }
  void mark_all_registers_dirty() override;
  GXVStatus program_frame(const SwapRequest&, bool is_passthrough) override;
  bool is_ready(ActiveRegion&) override;
  u32 read_status() override;
  GXVStatus on_property_changed(RuntimeProperty id, bool is_new) override;

  void register_matrix_handler(MatrixHandler& handler);  // only handlers with index 1 or 2 are accepted
  ColourMatrix compute_matrix() const;  // converts the colours of the blender to those of the panel
  ColourMatrix::Words export_matrix(FixedPointFormat pre, FixedPointFormat coefficients,
                                    FixedPointFormat post) const {
    return compute_matrix().words(pre, coefficients, post);
  }
  void set_output_scale(u32 scale);  // sets the value that the host reads as the output scale (16.16)
  // Called when another matrix is selected or the selected matrix has changed.
  void output_csc_method_changed();

  void gamma_source_changed() override;
  void reference_changed() override { gamma_changed_ = true; }
  void flush_gamma() override;

  struct OutputScaleRecord {
    u32 version, reserved;
    u64 reserved2;
    u32 scale, reserved3;
  };
  GXVStatus get_output_scale_record(OutputScaleRecord& record);

 private:
  union Control {
    static constexpr u32 offset = 0x64004;
    u32 word = 0;
    Bit32<0> enabled;
    Bit32<3> converts;
    Bit32<9> encodes;
    Bit32<10> converts_signal;
    Bit32<11> decodes;
  };
  using Matrix = WordRegister<0x64008>;  // 14 more registers follow
  using RestartControl = WordRegister<0x65420>;
  using CounterHoldControl = WordRegister<0x65424>;
  using Status = WordRegister<0x65428>;
  using SignalMatrix = WordRegister<0x6542C>;

  Control compute_control() const;
  bool needs_matrix() const;
  void matrix_changed(u32 index) override;
  void program_matrix(Control control);
  void program_tables(Control control);
  void program_signal_conversion_matrix();
  void write_gamma();
  TransferCurve degamma_curve() const;

  const CurveCalibrationProvider& calibration_;
  const MatrixHandler* matrix_handler_ = nullptr;
  u32 output_scale_ = 100 << 16;
  Property<RuntimeProperty::blendOutCSCMethod> signal_conversion_{pipe.properties, *this, 0};
  Property<RuntimeProperty::cmDegammaMethod> degamma_method_{pipe.properties, *this, 0};

  static constexpr u32 kUnknownControlWord = ~0u;
  u32 last_control_ = kUnknownControlWord;
  bool is_bypassed_ = false;  // whether the hardware currently bypasses the block
  bool matrix_changed_ = true, signal_matrix_changed_ = true;
  bool gamma_changed_ = true, degamma_changed_ = true;
  // Whether the hardware must be restarted because it was without power. Remains true until a frame was applied that
  // restarts it.
  bool needs_restart_ = false;
};

}  // namespace GXV
