// What the heart-rate algorithms have in common when they process optical frames.
#pragma once
#include <array>
#include <optional>
#include <span>
#include <utility>

#include "sense/heart_rate/device/reports.h"
#include "sense/optical/algorithm.h"

// The state of an algorithm, which decides whether the algorithm may use a frame.
class AlgorithmRun {
 public:
  enum State { kStopped, kStarted, kRunning, kEnded };

  // While the algorithm runs, check_frame() adds `outcome` to FrameContext::outcome of each frame.
  explicit AlgorithmRun(FrameOutcome outcome, bool uses_last_frame = false)
      : outcome_(outcome), uses_last_frame_(uses_last_frame) {}

  // start() and stop() return whether the state has changed.
  bool start() {
    if (state_ != kStopped) return false;
    state_ = kStarted;
    return true;
  }
  bool stop() { return std::exchange(state_, kStopped) != kStopped; }
  State state() const { return state_; }

  // Returns nothing if the algorithm may use the frame, otherwise the ProcessResult that the algorithm must return.
  // With `is_recorded`, the reason is also sent to the host.
  std::optional<u32> check_frame(const AlgorithmInput& input, bool is_recorded);

 private:
  const FrameOutcome outcome_;
  const bool uses_last_frame_;
  State state_ = kStopped;
};

enum ProcessResult : u32 { kProcessed = 0, kNotProcessed = 2 };

// The codes of a channel's samples, which come from one or two photodiodes.
struct ChannelSampleCodes {
  u16 first, second = kNoSampleCode;
};
struct ChannelLightLevels {
  float dark = 0, lit = 0;
  u16 flags = 0;    // SampleStatus of both diodes
  u16 current = 0;  // code of the LED's current, from the first diode's sample
};
ChannelLightLevels read_channel_light_levels(const AlgorithmInput& input, const ChannelSampleCodes& codes);

// Sends the number of clipped samples in up to four channels, and of missing samples, during the last eight seconds.
void send_invalid_sample_counts(u64 time, const std::array<u16, 4>& clipped, u32 missing, u32 flags);

void send_channel_record(const AlgorithmInput& input, std::span<const ChannelSampleCodes> channels,
                         bool is_skipped);
