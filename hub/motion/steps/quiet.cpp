#include "hub/motion/steps/quiet.h"

namespace {
enum WorkoutBreakState : u8 { kOff, kSettling, kQuiet, kPausing, kActive };
enum Event : u8 { kStart, kStop, kEpochEnded };
}  // namespace

constinit const std::array<QuietWindows::StateMachine::Transition, 15> QuietWindows::kTransitions = {{
    {kOff, kStart, kSettling},
    {kSettling, kEpochEnded, kActive, &QuietWindows::has_settled},
    {kSettling, kStop, kOff},
    {kQuiet, kStop, kOff},
    {kPausing, kStop, kOff},
    {kActive, kStop, kOff},
    {kPausing, kEpochEnded, kQuiet, &QuietWindows::is_still},
    {kActive, kEpochEnded, kQuiet, &QuietWindows::is_still},
    {kQuiet, kEpochEnded, kActive, &QuietWindows::is_moving, &QuietWindows::reset_epoch_count},
    {kQuiet, kEpochEnded, kActive, &QuietWindows::has_pending_steps, &QuietWindows::reset_epoch_count},
    {kPausing, kEpochEnded, kActive, &QuietWindows::has_steps, &QuietWindows::reset_epoch_count},
    {kPausing, kEpochEnded, kQuiet, &QuietWindows::is_weak},
    {kActive, kEpochEnded, kQuiet, &QuietWindows::is_weak},
    {kPausing, kEpochEnded, kQuiet, &QuietWindows::has_pause_timed_out},
    {kActive, kEpochEnded, kPausing, &QuietWindows::has_no_steps},
}};

void QuietWindows::consumeSpectra(const QVRSpectra& spectra) {
  if (spectra.axes->rateHz == 100) level_ = QVR_band_energy3(2, 21, spectra.x, spectra.y, spectra.z);
}

void QuietWindows::restart(u64 time) {
  epochs_without_steps_ = 0;
  last_time_ = time;
}
void QuietWindows::start(u64 time) {
  restart(time);
  machine_.handleEvent(*this, kStart);
}
void QuietWindows::stop() {
  restart(~u64{0});
  machine_.handleEvent(*this, kStop);
}

bool QuietWindows::is_quiet(u64 time, u32 steps, u32 pending) {
  const bool quiet = min_variance() < 0.00722f;
  epochs_without_steps_ = steps ? 0 : epochs_without_steps_ + 1;
  machine_.handleEvent(*this, kEpochEnded, {steps, pending, level_, quiet, time});
  return quiet;
}

// Returns the lowest variance of the acceleration in any second that ended within the last 1.28 seconds.
float QuietWindows::min_variance() const {
  constexpr s32 kScans = 32, kSecond = 25;
  const QVRAxisWindows& axes = front_end_.axes25();
  float least = 0;
  for (s32 k = 0; k < kScans; ++k) {
    const s32 start = static_cast<s32>(axes.count()) - k - kSecond;
    if (start < 0) return 0;
    float sum = 0;
    for (const auto& axis : axes.axes) sum += QVR_window_range_variance(axis, start, kSecond, 1.f / kSecond);
    least = k ? std::min(least, sum) : sum;
  }
  return least;
}
