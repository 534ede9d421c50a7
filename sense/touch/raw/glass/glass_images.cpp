#include "sense/touch/raw/glass/glass_images.h"

#include <algorithm>
#include <utility>

void GlassImages::reset(s32 rows, s32 columns, const NodeImage& pattern) {
  nodes_ = static_cast<u32>(rows * columns);
  position = force = {};
  reference = {};
  resting.reset();
  drift.reset();
  model.tulvo_model_reset(rows, columns);
  common_mode_.reset(parameters_.channel_nodes, pattern);
  needs_new_baseline_ = has_discarded_baseline_ = is_suspicious_ = holds_ = false;
}

bool GlassImages::has_baseline() const {
  return (resting.has_baseline(kReference) && resting.has_baseline(kSignal)) ||
         (resting.has_baseline(kSecondReference) && resting.has_baseline(kSecondSignal));
}

// Decides whether the baseline has to be learned again. This is always necessary when kTouchActive changes. It is also
// necessary while kHoldsBaseline is set, but a large object on the glass postpones that until the object is gone.
void GlassImages::update_touch_mode(u16 flags, bool has_large_object) {
  const bool is_active = flags & RawImageHeader::kTouchActive,
             is_held = flags & RawImageHeader::kHoldsBaseline;
  const bool has_changed = is_active != std::exchange(is_touch_active_, is_active);
  const bool is_released = !is_held && holds_ && !has_large_object;
  if (is_released || (is_held && !has_large_object) || has_changed) needs_new_baseline_ = true;
  if (is_held || is_released) holds_ = is_held && has_large_object;
}

void GlassImages::subtract_baseline(const RawFrame& frame, const ProcessingContext& context,
                                    NodeImage& signal, ProcessingResult& changes) {
  changes.learned = resting.add_initial_frame(frame);
  const RawImageIndex reference_image = frame.uses_second_pair ? kSecondReference : kReference;
  const RawImageIndex signal_image = frame.uses_second_pair ? kSecondSignal : kSignal;
  if (frame.has_image(reference_image) && frame.has_image(signal_image) &&
      resting.has_baseline(reference_image) && resting.has_baseline(signal_image)) {
    signal = resting.difference_from_baseline(frame, signal_image);
    reference = resting.difference_from_baseline(frame, reference_image);
  }
  const NodeImage channels = resting.difference_from_baseline(frame, kChannelImage);
  has_discarded_baseline_ = std::exchange(needs_new_baseline_, false) || is_suspicious_ || context.is_covered;
  if (has_discarded_baseline_) resting.discard_frames();
  if (frame.has_image(kChannelImage) && !(context.options & kSkipCommonModeSubtraction))
    common_mode_.remove(channels, parameters_.reference_gains,
                        {.is_large = parameters_.size == TouchParameters::large,
                         .has_first_cover = parameters_.cover == TouchParameters::obrel},
                        signal, reference, statistics.common_mode);
}

// Separates touches from other influences with the mathematical model of the glass, which cannot be used until the host
// has delivered its tables.
void GlassImages::separate_touches(const RawFrame& frame, const ProcessingContext& context, NodeImage& signal,
                                   ProcessingResult& changes) {
  if (!(context.options & kSkipTouchModel) && !is_touch_active_ && parameters_.drift[0] != 0) {
    if (has_discarded_baseline_) {
      model.tulvo_model_reset(model.rows(), model.columns());
      position = force = {};
      return;
    }
    changes.has_used_model = true;
    changes.activity = model.separate_touches({frame.header.time, context.interval, context.has_all_nodes},
                                              signal, reference, positions(), forces(), statistics.model);
    return;
  }
  std::ranges::transform(std::span(reference).first(nodes_), position.begin(), round_to_s16);
  std::ranges::transform(std::span(signal).first(nodes_), force.begin(), round_to_s16);
}

void GlassImages::subtract_drift(u32 now, const ProcessingContext& context, ProcessingResult& changes,
                                 TouchContacts& contacts) {
  if (context.options & kSkipDriftSubtraction) {
    drift.reset();
    is_suspicious_ = false;
    return;
  }
  const TouchState& touch = context.touch;
  const DriftCompensation::TrackingLimits* limits = &DriftCompensation::kLimitsWhileUntouched;
  if (context.options & kFreezeDriftEstimate)
    limits = nullptr;
  else if (touch.is_touched || touch.has_large_object)
    limits = &DriftCompensation::kLimitsWhileTouched;
  else if (touch.is_active)
    limits = &DriftCompensation::kLimitsWhileActive;
  else if (context.may_be_touched)
    limits = &DriftCompensation::kLimitsWhilePossiblyTouched;
  const bool has_updated_position =
      drift.subtract_drift(DriftCompensation::position, now, limits, positions());
  const bool has_updated_force = drift.subtract_drift(DriftCompensation::force, now, limits, forces());
  changes.updated_drift = static_cast<u8>(has_updated_position | has_updated_force << 1);
  if (context.options & kApplyGains) {
    apply_gains(parameters_.position_gains, positions());
    apply_gains(parameters_.force_gains, forces());
  }
  if (has_discarded_baseline_) {
    is_suspicious_ = false;
    drift.discard_frames();
  } else {
    is_suspicious_ = must_relearn_baselines(now, positions(), forces(), touch, contacts);
  }
  contacts.screening.lacks_baselines = !drift.has_baseline();
}

GlassImages::ProcessingResult GlassImages::process(const RawFrame& frame, const ProcessingContext& context,
                                                   TouchContacts& contacts) {
  ProcessingResult changes;
  ++statistics.frames;
  update_touch_mode(frame.flags, context.touch.has_large_object);
  if (!frame.has_image_pair()) return changes;
  has_discarded_baseline_ = false;
  NodeImage signal{};
  reference = {};
  if (context.options & kSkipBaselineSubtraction) {
    signal = frame.images[frame.has_image(kSignal) ? kSignal : kSecondSignal];
    reference = frame.images[frame.has_image(kReference) ? kReference : kSecondReference];
  } else {
    subtract_baseline(frame, context, signal, changes);
  }
  separate_touches(frame, context, signal, changes);
  const IntegerNodeImage separated_position = position, separated_force = force;
  subtract_drift(frame.header.time, context, changes, contacts);
  model.store_residuals(signal, reference, separated_position, separated_force);
  return changes;
}
