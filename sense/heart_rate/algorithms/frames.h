// What the heart-rate algorithms have in common in their dealings with optical frames.
#pragma once
#include <array>
#include <optional>
#include <span>
#include <utility>

#include "sense/heart_rate/device/reports.h"
#include "sense/optical/algorithm.h"

// From the start to the last frame of the algorithm's mode. Frames in between are its own.
class AlgorithmRun {
 public:
  enum State { kStopped, kStarted, kRuns, kEnded };

  // `outcome` is what the algorithm tells the frame handler while it runs.
  explicit AlgorithmRun(FrameOutcome outcome, bool uses_last_frame = false)
      : outcome_(outcome), uses_last_frame_(uses_last_frame) {}

  // Both return whether the state changes.
  bool start() {
    if (state_ != kStopped) return false;
    state_ = kStarted;
    return true;
  }
  bool stop() { return std::exchange(state_, kStopped) != kStopped; }
  State state() const { return state_; }

  // Nothing, or the result of a frame that isn't for the algorithm. Why, is recorded on request.
  std::optional<u32> refuse(const AlgorithmInput& input, bool is_recorded);

 private:
  const FrameOutcome outcome_;
  const bool uses_last_frame_;
  State state_ = kStopped;
};

enum ProcessResult : u32 { kProcessed = 0, kNotProcessed = 2 };

// The light of one channel, which two photodiodes may see.
struct ChannelCodes {
  u16 first, second = kNoSampleCode;
};
struct ChannelLight {
  float dark = 0, lit = 0;
  u16 flags = 0;  // SampleStatus of both
};
ChannelLight read_light(const AlgorithmInput& input, const ChannelCodes& codes);

// How many samples of the last eight seconds were clipped, in each of up to four channels, and how many were missing.
void send_bins_record(u64 time, const std::array<u16, 4>& clipped, u32 missing, u32 flags);

void send_channel_record(const AlgorithmInput& input, std::span<const ChannelCodes> channels,
                         bool is_skipped);
