// From what the glass measures to what touches do to it: less what it measures at rest, what lifts all nodes and what
// presses or covers it.
#pragma once
#include "sense/touch/raw/glass/common_mode.h"
#include "sense/touch/raw/glass/drift.h"
#include "sense/touch/raw/glass/model.h"
#include "sense/touch/raw/glass/resting_images.h"
#include "sense/touch/raw/glass/watchdog.h"

// Set by the host.
enum ProcessingOptions : u8 {
  kAmplified = 1 << 0,
  kWithoutDrift = 1 << 2,  // the images as they are before it
  kWithoutModel = 1 << 3,
  kWithCommonMode = 1 << 4,
  kWithRest = 1 << 5,    // what the glass measures at rest stays in the images
  kFixedDrift = 1 << 6,  // does not follow
};

// For the host.
struct GlassStatistics {
  Saturating resets;
  u32 configuration;
  Saturating touched_frames, frames;
  Saturating common_mode[6];
  Saturating model[25];
};
static_assert(sizeof(GlassStatistics) == 140);

class GlassImages {
 public:
  struct Conditions {
    u8 options;
    bool has_all_nodes;   // also the outermost ones count
    bool is_covered;      // the glass has been covered for long
    bool may_be_touched;  // as of the last frame
    TouchState touch;
  };
  struct Changes {
    u8 learned = 0;   // images, a bit for each
    u8 followed = 0;  // drift
    TouchModel::Activity activity = {};
  };

  GlassImages(const TouchParameters& parameters, const ModelMatrices& matrices)
      : model(parameters, matrices), parameters_(parameters) {}

  void reset(s32 rows, s32 columns, const NodeImage& pattern);
  void learn_anew() { is_to_learn_ = true; }

  // `position` and `force` have what a frame with a pair of images shows.
  Changes process(const RawFrame& frame, const Conditions& conditions, TouchContacts& contacts);

  bool is_touch_active() const { return is_touch_active_; }
  bool has_forgotten() const { return has_forgotten_; }  // in this frame what the glass measures at rest
  bool is_suspicious() const { return is_suspicious_; }  // it will in the next one
  bool is_known() const;

  NodeValues position = {}, force = {};
  NodeImage reference = {};
  RestingImages resting = {};
  Drift drift = {};
  TouchModel model;
  GlassStatistics statistics = {};

 private:
  std::span<s16> positions() { return std::span(position).first(nodes_); }
  std::span<s16> forces() { return std::span(force).first(nodes_); }

  void follow_touch_mode(u16 flags, bool has_large_object);
  void subtract_rest(const RawFrame& frame, const Conditions& conditions, NodeImage& signal,
                     Changes& changes);
  void separate(const RawFrame& frame, const Conditions& conditions, NodeImage& signal, Changes& changes);
  void subtract_drift(u32 now, const Conditions& conditions, Changes& changes, TouchContacts& contacts);

  const TouchParameters& parameters_;
  CommonMode common_mode_ = {};
  u32 nodes_ = 0, last_time_ = 0;
  bool is_touch_active_ = false, holds_ = false;
  bool is_to_learn_ = false, has_forgotten_ = false, is_suspicious_ = false;
};
