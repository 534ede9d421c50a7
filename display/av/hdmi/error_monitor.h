// Counts character errors on the three channels of an HDMI link, as reported by the display. Measures the error rate
// for a while after a link has started, and restarts the link if there are too many. Later it reports the quality of
// the link.
//
// The service that controls an HDMI transmitter activates the monitor and provides the counts. Times are in
// microseconds.
#pragma once
#include <array>

#include "common/io_status.h"
#include "display/av/base/log.h"
#include "kit/objects/collections.h"

class HDMIErrorMonitor {
 public:
  static constexpr u32 kChannelCount = 3;
  using Counts = std::array<u32, kChannelCount>;
  enum class State : u32 { off, armed, waiting, measuring, monitoring, recovery };

  class Owner {
   public:
    // Resets the counters of transmission errors in the display. Returns false if the display has no such counters.
    virtual bool handleHDMICharacterErrorDetectionReset() { return false; }
    virtual void schedule_error_check(u64 microseconds) = 0;
    virtual void recover_from_errors() = 0;  // restarts the link

   protected:
    ~Owner() = default;
  };
  HDMIErrorMonitor(Owner& owner, const AVLogSettings& log) : owner_(owner), log_(log) {}

  // Starts or ends the measurement; called when the delay of `schedule_error_check` is over.
  void hdmiLinkStatusErrorMonitorOccurred(u64 now);
  IoStatus hdmiCharacterErrorDetectionReset(u64 now);
  void hdmiCharacterErrorDetectionUpdate(const Counts& more, u64 now);

  void startLinkQualityWindow(u64 start);
  static constexpr s32 kNoWindow = -2;
  s32 getLinkQuality(u64 now);  // returns the quality since the last call, in percent

  const Counts& counts() const { return counts_; }
  Ref<ZLKDictionary> copyLinkQuality() const;
  State state() const { return state_; }
  void set_state(State state) { state_ = state; }
  const char* state_name() const;

 private:
  void check_error_rates(u64 now);
  void hdmiCharacterErrorRateThresholdExceeded(u32 channel, u64 rate);

  Owner& owner_;
  const AVLogSettings& log_;
  State state_ = State::off;
  Counts counts_{}, window_counts_{};
  u64 reset_ = 0, last_error_ = 0;  // times of the last reset of the counters and of the last error; 0: none
  u64 window_start_ = 0;            // 0: no measurement is running
};

// Generates errors at random times, to test the reaction of the system.
class HDMIErrorInjector {
 public:
  HDMIErrorMonitor::Counts next();
  u64 next_delay() { return next_random() + 1000; }  // returns a time in microseconds

 private:
  u32 next_random();  // returns the next number of the C standard's example random generator

  u64 state_ = 1;
};
