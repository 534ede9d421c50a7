// Counts the characters that arrive wrong at a display behind HDMI, on each of the link's three channels. After a link has
// started it measures for a while; a link that is too bad is started again. Later it tells how good the link is.
//
// Who drives a HDMI transmitter arms it and brings the counts. Times are microseconds.
#pragma once
#include <array>

#include "common/io_status.h"
#include "display/av/base/log.h"
#include "kit/objects/collections.h"

class HDMIErrorMonitor {
 public:
  static constexpr u32 kChannels = 3;
  using Counts = std::array<u32, kChannels>;
  enum class State : u32 { off, armed, waiting, measuring, monitoring, recovery };

  class Owner {
   public:
    virtual bool handleHDMICharacterErrorDetectionReset() { return false; }  // of the display's own counters
    virtual void check_errors_after(u64 microseconds) = 0;
    virtual void recover_from_errors() = 0;  // by another start of the link

   protected:
    ~Owner() = default;
  };
  HDMIErrorMonitor(Owner& owner, const AVLogSettings& log) : owner_(owner), log_(log) {}

  void hdmiLinkStatusErrorMonitorOccurred(u64 now);  // the next step is due
  IoStatus hdmiCharacterErrorDetectionReset(u64 now);
  void hdmiCharacterErrorDetectionUpdate(const Counts& more, u64 now);

  void startLinkQualityWindow(u64 start);
  static constexpr s32 kNoWindow = -2;
  s32 getLinkQuality(u64 now);  // in percent, since it was last asked for

  const Counts& counts() const { return counts_; }
  Ref<ZLKDictionary> copyLinkQuality() const;
  State state() const { return state_; }
  void set_state(State state) { state_ = state; }
  const char* state_name() const;

 private:
  void judge(u64 now);
  void hdmiCharacterErrorRateThresholdExceeded(u32 channel, u64 rate);

  Owner& owner_;
  const AVLogSettings& log_;
  State state_ = State::off;
  Counts counts_{}, window_counts_{};
  u64 reset_ = 0, last_error_ = 0;  // 0: there was none
  u64 window_start_ = 0;            // 0: there is no window
};

// Errors of which nobody knows when they come, to see what a system makes of them.
class HDMIErrorInjector {
 public:
  HDMIErrorMonitor::Counts next();
  u64 next_delay() { return draw() + 1000; }  // microseconds

 private:
  u32 draw();  // the C standard's example of a generator

  u64 state_ = 1;
};
