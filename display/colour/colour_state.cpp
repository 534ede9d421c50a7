#include "display/colour/colour_state.h"

#include <cmath>

namespace {
bool has_destination_curve(const DisplayColorState& state) {
  return state.destination && state.destination->type;
}
}  // namespace

TransferCurve output_curve(const DisplayColorState& state, float scale) {
  if (!state.output.params) return nullptr;
  TransferCurve curve = make_transfer_curve(state.output);
  if (!curve) return nullptr;
  if (!state.curves_without_toe) curve = add_linear_toe(std::move(curve), 1 / scale);
  return state.contrast != 0 ? add_contrast(std::move(curve), state.contrast) : curve;
}

double signal_for_light(const DisplayColorState& state, double light, float scale) {
  if (!state.source.params) return 0;
  if (has_destination_curve(state)) light = std::pow(light / scale, 1 / double{state.destination->g}) * scale;
  return invert_curve(state.source, light);
}

namespace {
TransferCurve blender_curve(const DisplayColorState& state, float scale) {
  if (!state.source.params) return nullptr;
  TransferCurve curve = make_transfer_curve(state.source);
  if (!curve || !has_destination_curve(state)) return curve;
  return compose(scaled_power(state.destination->g, scale), std::move(curve));
}

TransferCurve stage_curve(const DisplayColorState& state, CurveStage stage, float scale) {
  switch (stage) {
    case CurveStage::blender: return blender_curve(state, scale);
    case CurveStage::encoding: return output_curve(state, scale);
    case CurveStage::decoding: return inverse_power(kInverseDisplayGamma);
  }
  return nullptr;
}
}  // namespace

bool program_curve_lut(const DisplayColorState& state, VelkoRegisterStream& stream, CurveStage stage,
                       const LutLayout& layout, float scale) {
  return state.is_active && program_lut(stream, stage_curve(state, stage, scale), layout);
}
