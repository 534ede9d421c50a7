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
  is_to_learn_ = has_forgotten_ = is_suspicious_ = holds_ = false;
}

bool GlassImages::is_known() const {
  return (resting.is_known(kReference) && resting.is_known(kSignal)) ||
         (resting.is_known(kSecondReference) && resting.is_known(kSecondSignal));
}

// Decides whether the baseline has to be learned again. This is always necessary when kTouchActive changes. It is also
// necessary while kHoldsBaseline is set, but a large object on the glass postpones that until the object is gone.
void GlassImages::follow_touch_mode(u16 flags, bool has_large_object) {
  const bool is_active = flags & RawImageHeader::kTouchActive,
             is_held = flags & RawImageHeader::kHoldsBaseline;
  const bool has_changed = is_active != std::exchange(is_touch_active_, is_active);
  const bool is_released = !is_held && holds_ && !has_large_object;
  if (is_released || (is_held && !has_large_object) || has_changed) is_to_learn_ = true;
  if (is_held || is_released) holds_ = is_held && has_large_object;
}

void GlassImages::subtract_rest(const RawFrame& frame, const Conditions& conditions, NodeImage& signal,
                                Changes& changes) {
  changes.learned = resting.learn(frame);
  const RawImage reference_image = frame.uses_second_pair ? kSecondReference : kReference;
  const RawImage signal_image = frame.uses_second_pair ? kSecondSignal : kSignal;
  if (frame.has(reference_image) && frame.has(signal_image) && resting.is_known(reference_image) &&
      resting.is_known(signal_image)) {
    signal = resting.changes(frame, signal_image);
    reference = resting.changes(frame, reference_image);
  }
  const NodeImage channels = resting.changes(frame, kChannelImage);
  has_forgotten_ = std::exchange(is_to_learn_, false) || is_suspicious_ || conditions.is_covered;
  if (has_forgotten_) resting.forget();
  if (frame.has(kChannelImage) && !(conditions.options & kWithCommonMode))
    common_mode_.remove(channels, parameters_.reference_gains,
                        {.is_large = parameters_.size == TouchParameters::large,
                         .has_first_cover = parameters_.cover == TouchParameters::obrel},
                        signal, reference, statistics.common_mode);
}

// Separates touches from other influences with the mathematical model of the glass, which cannot be used until the host
// has delivered its tables.
void GlassImages::separate(const RawFrame& frame, const Conditions& conditions, NodeImage& signal,
                           Changes& changes) {
  const u32 interval = frame.header.time - std::exchange(last_time_, frame.header.time);
  if (!(conditions.options & kWithoutModel) && !is_touch_active_ && parameters_.drift[0] != 0) {
    if (has_forgotten_) {
      model.tulvo_model_reset(model.rows(), model.columns());
      position = force = {};
      return;
    }
    changes.activity = model.apply({frame.header.time, interval, conditions.has_all_nodes}, signal, reference,
                                   positions(), forces(), statistics.model);
    return;
  }
  std::ranges::transform(std::span(reference).first(nodes_), position.begin(), to_whole);
  std::ranges::transform(std::span(signal).first(nodes_), force.begin(), to_whole);
}

void GlassImages::subtract_drift(u32 now, const Conditions& conditions, Changes& changes,
                                 TouchContacts& contacts) {
  if (conditions.options & kWithoutDrift) {
    drift.reset();
    is_suspicious_ = false;
    return;
  }
  const TouchState& touch = conditions.touch;
  const Drift::Pace* followed = &Drift::kUntouched;
  if (conditions.options & kFixedDrift)
    followed = nullptr;
  else if (touch.is_touched || touch.has_large_object)
    followed = &Drift::kTouched;
  else if (touch.is_active)
    followed = &Drift::kActive;
  else if (conditions.may_be_touched)
    followed = &Drift::kPossiblyTouched;
  const bool position_followed = drift.take_off(Drift::position, now, followed, positions());
  const bool force_followed = drift.take_off(Drift::force, now, followed, forces());
  changes.followed = static_cast<u8>(position_followed | force_followed << 1);
  if (conditions.options & kAmplified) {
    amplify(parameters_.position_gains, positions());
    amplify(parameters_.force_gains, forces());
  }
  if (has_forgotten_) {
    is_suspicious_ = false;
    drift.forget();
  } else {
    is_suspicious_ = check_baselines(now, positions(), forces(), touch, contacts);
  }
  contacts.screening.lacks_baselines = !drift.is_known();
}

GlassImages::Changes GlassImages::process(const RawFrame& frame, const Conditions& conditions,
                                          TouchContacts& contacts) {
  Changes changes;
  ++statistics.frames;
  follow_touch_mode(frame.flags, conditions.touch.has_large_object);
  if (!frame.has_pair()) return changes;
  has_forgotten_ = false;
  NodeImage signal{};
  reference = {};
  if (conditions.options & kWithRest) {
    signal = frame.images[frame.has(kSignal) ? kSignal : kSecondSignal];
    reference = frame.images[frame.has(kReference) ? kReference : kSecondReference];
  } else {
    subtract_rest(frame, conditions, signal, changes);
  }
  separate(frame, conditions, signal, changes);
  const NodeValues separated_position = position, separated_force = force;
  subtract_drift(frame.header.time, conditions, changes, contacts);
  model.keep_residuals(signal, reference, separated_position, separated_force);
  return changes;
}
