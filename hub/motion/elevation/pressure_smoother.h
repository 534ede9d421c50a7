// The pressure without noise, some three times a second. From 25 samples a second on it is the mean of the last
// seconds; of fewer ones it is low-pass filtered. Each follows when the other's samples no longer come.
#pragma once
#include "hub/motion/maths/low_pass.h"
#include "hub/motion/maths/order.h"

struct SmoothPressure {
  float pressure = -1;  // pascals; -1: there was none yet
  float range = 0;      // of the last second; -1: unknown
  u64 time = 0;         // microseconds
};

class QVRPressureSmoother {
 public:
  static constexpr u32 kWindow = 164;

  void reset() { *this = {}; }
  bool add(float pressure, u64 time);  // whether there is a new value

  const SmoothPressure& newest() const { return newest_; }
  // As they came.
  const QVRRingBuffer<float, kWindow>& window() const { return window_; }
  const QVRRingBuffer<u64, 3>& intervals() const { return intervals_; }
  u64 last_sample_time() const { return last_sample_; }

 private:
  struct Parameters {  // they follow from the sample rate
    u32 taps, step;
    u64 delay;
    bool takes_medians;
  };
  enum class State : u8 { idle, filling, running };

  void choose_parameters(u64 time);
  bool add_fast(float pressure, u64 time);
  void stop_fast();
  bool add_slow(float pressure, u64 time, float interval);

  QVRRingBuffer<float, kWindow> window_;
  QVRRingBuffer<float, 3> last_three_;
  QVRRingBuffer<u64, 3> intervals_;
  State fast_ = State::idle;
  Parameters parameters_{};
  u32 since_output_ = 0;  // samples
  bool filters_ = false;  // the slow way
  QVRLowPassFilter3 filter_;
  u64 first_sample_ = 0, last_sample_ = 0, last_output_ = 0;
  SmoothPressure newest_;
};
