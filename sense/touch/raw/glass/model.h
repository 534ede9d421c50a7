// Pressure, temperature and what covers the glass change what its nodes measure, too. This separates that from touches: a
// state that follows from frame to frame says what the glass would measure by itself.
//
// The model has its own order of nodes: column by column, from the last row to the first.
#pragma once
#include "common/saturating.h"
#include "common/value_ring.h"
#include "sense/touch/contacts/grid.h"
#include "sense/touch/raw/glass/parameters.h"

struct PressGain {
  float gain;
  float changes[5], estimates[5];  // of the last frames
  u32 is_pressed;
  u32 time_above;  // milliseconds that the gain has been high
};
static_assert(sizeof(PressGain) == 52);

// The largest of the last 820 ms.
class ActivityWindow {
 public:
  void reset() { *this = {}; }
  u8 update(u32 now, s32 activity, bool is_quiet);

 private:
  struct Entry {
    s32 activity;
    u32 time;
  };
  ValueRing<Entry, 99> entries_;  // activities fall from the first to the last
  u32 quiet_since_ = 0;
};

class TouchModel {
 public:
  struct Frame {
    u32 time, interval;  // milliseconds
    bool has_all_nodes;  // also the outermost ones count
  };
  struct Activity {
    s32 now;   // nodes that are pressed harder than touched
    u8 level;  // over the last while
  };
  struct Residuals {
    float reference[kMostNodes], signal[kMostNodes], reserved;
  };

  TouchModel(const TouchParameters& parameters, const ModelMatrices& matrices)
      : parameters_(parameters), matrices_(matrices) {}

  void tulvo_model_reset(s32 rows, s32 columns);
  s32 rows() const { return rows_; }
  s32 columns() const { return columns_; }

  // Takes what the glass does by itself off the images; `position` and `force` become what touches do. `statistics` are the
  // 25 counters of this stage.
  Activity apply(const Frame& frame, NodeImage& signal, NodeImage& reference, std::span<s16> position,
                 std::span<s16> force, Saturating* statistics);
  void keep_residuals(const NodeImage& signal, const NodeImage& reference, std::span<const s16> position,
                      std::span<const s16> force);

  // The host sees these.
  float state[ModelMatrices::kState] = {};
  PressGain press = {};
  Residuals residuals = {};
  NodeImage output = {};

 private:
  struct Images;  // in the model's order

  u32 nodes() const { return static_cast<u32>(rows_ * columns_); }
  s32 take_off_press(const Frame& frame, Images& images) const;
  float estimate_gain(const Images& images, float& largest_change) const;
  void update_gain(const Frame& frame, float estimate, float largest_change, Saturating* statistics);
  void solve(const Frame& frame, const Images& images, NodeImage& by_itself);
  bool is_inside(u32 node, s32 margin) const;

  const TouchParameters& parameters_;
  const ModelMatrices& matrices_;
  s32 rows_ = 0, columns_ = 0;
  ActivityWindow activity_ = {};
};
