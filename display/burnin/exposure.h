// Converts the captured frames to the load of each subpixel. A captured frame represents the time until the next one.
// The sums are calculated by a worker with low priority, so they don't delay the frames.
#pragma once
#include "display/burnin/accumulator.h"
#include "display/burnin/levels.h"
#include "display/library/scheduler.h"

class BicExposure {
 public:
  using Weights = std::array<float, 3>;  // a weight for each colour

  struct Owner {
    virtual void on_frame_exposure_added() = 0;  // called on the worker's thread
    // Returns whether frames may be added to the sums in `BicExposure::main`; false while the processor reads these
    // sums.
    virtual bool accepts_frames() const = 0;
    virtual u32 state_for_trace() const = 0;

   protected:
    ~Owner() = default;
  };

  explicit BicExposure(Owner& owner) : owner_(owner) {}
  void init();  // starts the worker

  bool alloc_frame_captures(const std::array<u32, 3>& widths, u32 height, MemBlockAllocator* block);
  GXVStatus alloc_main_exposure_sums(bool is_wide);

  // Adds the captured frame to the sums; it was displayed for `seconds`. Returns GXV_NOT_READY if the previous frame is
  // still being added or there is no processor yet.
  GXVStatus start_bis_accum(double seconds);
  void set_weights(const Weights& weights) { weights_ = weights; }
  void set_max_exposure_per_frame(double increment) { max_exposure_per_frame_ = increment; }

  bool is_due_for_update() const;  // whether there is enough data for the processor
  // `is_accepted`: whether the processor has accepted the sums; otherwise they are kept.
  void on_update_done(bool is_accepted);
  bool is_busy() const { return is_busy_; }

  // Separate sums of the wear for the host, which resets them when it reads them
  struct SbimRecord {
    u32 version = 1, reserved0 = 0;
    std::array<u32, 3> highest{};
    u32 reserved1 = 0;
    u64 duration = 0;  // microseconds from the first frame to the last one
  };
  GXVStatus set_sbim_enabled(bool on);
  GXVStatus get_sbim_ungated(SbimRecord& record, bool resets);

  BicAccumulator main;
  BicFrameStatistics captures;

 private:
  void add_frame(double seconds, const Weights& weights);
  void add_to_sbim(double seconds, const Weights& weights);

  Owner& owner_;
  Ref<UPAsynchronousScheduler> worker_;
  std::array<u32, 3> widths_{};
  u32 height_ = 0;
  Weights weights_{};
  double max_exposure_per_frame_ = 0;
  bool is_busy_ = false;  // a frame is being added, or waits for the worker
  double missed_ = 0;     // duration of frames that were lost while the processor read the sums
  // `main.count` and `main.seconds` when the processor last refused the sums. Only what is added later counts for the
  // next attempt.
  u32 last_update_frames_ = 0;
  double last_update_seconds_ = 0;

  _ksq_lock sbim_lock_;
  BicAccumulator sbim_;                           // separate sums for the host; protected by `sbim_lock_`
  u64 first_sbim_time_ = 0, last_sbim_time_ = 0;  // in ticks, protected by `sbim_lock_`
};
