// Separates touches from pressure, temperature and covers, which also change the measurements. The model's state is
// updated in each frame and predicts the measurements without touches.
//
// The model numbers the nodes column by column, from the last row to the first.
#pragma once
#include "common/saturating.h"
#include "common/value_ring.h"
#include "sense/touch/contacts/grid.h"
#include "sense/touch/raw/glass/parameters.h"

struct PressGainState {
  float gain;
  float changes[5], estimates[5];  // a node's largest change, and the estimated gain, in the last 5 frames
  u32 is_pressed;
  u32 time_above;  // how long the gain has been high, in milliseconds
};
static_assert(sizeof(PressGainState) == 52);

// Returns the highest activity of the last 820 ms.
class RecentActivityMaximum {
 public:
  void reset() { *this = {}; }
  u8 update(u32 now, u8 activity, bool is_quiet);

 private:
  struct Entry {
    u8 activity;
    u32 time;
  };
  ValueRing<Entry, 99> entries_;  // ordered by descending activity
  u32 quiet_since_ = 0;
};

class TouchModel {
 public:
  struct Frame {
    u32 time, interval;  // in milliseconds
    bool has_all_nodes;  // the outermost nodes are evaluated, too
  };
  struct Activity {
    // Share of the nodes whose signal comes from strong pressure on the glass, not from a finger at the node, in
    // 256ths. If all nodes are pressed, it is 255.
    u8 now;
    u8 level;  // the highest recent value of `now`
  };
  struct Residuals {
    float reference[kMaxNodes], signal[kMaxNodes], reserved;
  };

  TouchModel(const TouchParameters& parameters, const TouchModelMatrices& matrices)
      : parameters_(parameters), matrices_(matrices) {}

  void tulvo_model_reset(s32 rows, s32 columns);
  s32 rows() const { return rows_; }
  s32 columns() const { return columns_; }

  // Separates the touches from all other effects, and stores a value for each node: the touches' part of the reference
  // image in `position`, and their part of the signal image in `force`. Also removes the effect of pressure from
  // `signal`. `statistics` points to the model's 25 counters.
  Activity separate_touches(const Frame& frame, NodeImage& signal, NodeImage& reference,
                            std::span<s16> position, std::span<s16> force, SaturatingCounter* statistics);
  void store_residuals(const NodeImage& signal, const NodeImage& reference, std::span<const s16> position,
                       std::span<const s16> force);

  // The host can read these records.
  float state[TouchModelMatrices::kStateSize] = {};
  PressGainState press = {};
  Residuals residuals = {};
  NodeImage output = {};

 private:
  struct Images;  // images of a frame, with the nodes in the order of the model's matrices

  u32 node_count() const { return static_cast<u32>(rows_ * columns_); }
  s32 subtract_force_effect(const Frame& frame, Images& images) const;
  float estimate_gain(const Images& images, float& largest_change) const;
  void update_gain(const Frame& frame, float estimate, float largest_change, SaturatingCounter* statistics);
  void estimate_touches(const Frame& frame, const Images& images, NodeImage& untouched_reference);
  bool is_inside(u32 node, s32 margin) const;

  const TouchParameters& parameters_;
  const TouchModelMatrices& matrices_;
  s32 rows_ = 0, columns_ = 0;
  RecentActivityMaximum activity_ = {};
};
