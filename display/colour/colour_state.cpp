#include "display/colour/colour_state.h"

TransferCurve output_curve(const DisplayColorState& state, float scale) {
  if (!state.output.params) return nullptr;
  TransferCurve curve = make_transfer_curve(state.output);
  if (!curve) return nullptr;
  if (!state.curves_without_toe) curve = with_toe(std::move(curve), 1 / scale);
  return state.contrast != 0 ? with_contrast(std::move(curve), state.contrast) : curve;
}

namespace {
constexpr float kDisplayRoot = 0.45454547f;  // 1 / 2.2

TransferCurve blender_curve(const DisplayColorState& state, float scale) {
  if (!state.source.params) return nullptr;
  TransferCurve curve = make_transfer_curve(state.source);
  if (!curve || !state.destination || !state.destination->type) return curve;
  return composed(scaled_power(state.destination->g, scale), std::move(curve));
}

TransferCurve curve_of(const DisplayColorState& state, StageCurve stage, float scale) {
  switch (stage) {
    case StageCurve::blender: return blender_curve(state, scale);
    case StageCurve::encoding: return output_curve(state, scale);
    case StageCurve::decoding: return inverse_power(kDisplayRoot);
  }
  return nullptr;
}
}  // namespace

bool program_curve_lut(const DisplayColorState& state, VelkoRegisterStream& stream, StageCurve stage,
                       const LutLayout& layout, float scale) {
  return state.is_active && program_lut(stream, curve_of(state, stage, scale), layout);
}
