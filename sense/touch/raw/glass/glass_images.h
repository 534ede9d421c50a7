// Extracts the changes that touches cause from the measurements of the glass. Removes the baseline (the values of the
// untouched glass), common-mode noise, and the effects of pressure and of covers.
#pragma once
#include "sense/touch/raw/glass/common_mode.h"
#include "sense/touch/raw/glass/drift.h"
#include "sense/touch/raw/glass/model.h"
#include "sense/touch/raw/glass/resting_images.h"
#include "sense/touch/raw/glass/watchdog.h"

// Options that the host sets.
enum ProcessingOptions : u8 {
  kApplyGains = 1 << 0,
  kSkipDriftSubtraction = 1 << 2,  // the drift (see Drift) is not subtracted
  kSkipTouchModel = 1 << 3,
  kSkipCommonModeSubtraction = 1 << 4,
  kSkipBaselineSubtraction = 1 << 5,  // the baseline is not subtracted
  kFreezeDriftEstimate = 1 << 6,      // the drift is subtracted, but not updated
};

// Statistics for the host.
struct GlassStatistics {
  SaturatingCounter resets;
  u32 configuration;
  SaturatingCounter touched_frames, frames;
  SaturatingCounter common_mode[6];
  SaturatingCounter model[25];
};
static_assert(sizeof(GlassStatistics) == 140);

class GlassImages {
 public:
  struct ProcessingContext {
    u32 interval;  // since the previous frame, in milliseconds; 0 for the first one
    u8 options;
    bool has_all_nodes;   // the outermost nodes are evaluated, too
    bool is_covered;      // the glass has been covered for a long time
    bool may_be_touched;  // the previous frame had a possible touch
    TouchState touch;
  };
  struct ProcessingResult {
    u8 learned = 0;        // a bit for each RawImageIndex that was added to the baseline
    u8 updated_drift = 0;  // whether the drift of `position` (bit 0) and `force` (bit 1) was updated
    bool has_used_model = false;
    TouchModel::Activity activity = {};  // 0 without the model
  };

  GlassImages(const TouchParameters& parameters, const TouchModelMatrices& matrices)
      : model(parameters, matrices), parameters_(parameters) {}

  void reset(s32 rows, s32 columns, const NodeImage& pattern);
  void set_noise_pattern(const NodeImage& pattern) { common_mode_.set_pattern(pattern); }
  void request_new_baseline() { needs_new_baseline_ = true; }

  // Processes a frame. If it contains both a reference image and a signal image, updates `position` (from the reference
  // image) and `force` (from the signal image).
  ProcessingResult process(const RawFrame& frame, const ProcessingContext& context, TouchContacts& contacts);

  bool is_touch_active() const { return is_touch_active_; }
  // Returns whether the baseline was discarded in this frame.
  bool has_discarded_baseline() const { return has_discarded_baseline_; }
  // Returns whether the baseline will be discarded in the next frame.
  bool must_discard_baseline() const { return is_suspicious_; }
  bool has_baseline() const;

  IntegerNodeImage position = {}, force = {};
  NodeImage reference = {};
  GlassBaseline resting = {};
  DriftCompensation drift = {};
  TouchModel model;
  GlassStatistics statistics = {};

 private:
  std::span<s16> positions() { return std::span(position).first(nodes_); }
  std::span<s16> forces() { return std::span(force).first(nodes_); }

  void update_touch_mode(u16 flags, bool has_large_object);
  void subtract_baseline(const RawFrame& frame, const ProcessingContext& context, NodeImage& signal,
                         ProcessingResult& changes);
  void separate_touches(const RawFrame& frame, const ProcessingContext& context, NodeImage& signal,
                        ProcessingResult& changes);
  void subtract_drift(u32 now, const ProcessingContext& context, ProcessingResult& changes,
                      TouchContacts& contacts);

  const TouchParameters& parameters_;
  CommonModeFilter common_mode_ = {};
  u32 nodes_ = 0;
  bool is_touch_active_ = false, holds_ = false;
  bool needs_new_baseline_ = false, has_discarded_baseline_ = false, is_suspicious_ = false;
};
