// Computes when the radio has to start ranging after an advertisement, and updates sessions that are already running.
#pragma once
#include <optional>
#include <utility>

#include "hub/ranging/supervisor/service_handle.h"

// These functions return the start in ticks of the radio, or nothing if the clocks are not synchronised yet.
std::optional<u64> computeResponderTiming(RhuneSupervisorDelegate& delegate,
                                          const RhuneAdvertisementEvent& event);
std::optional<u64> compute_initiator_timing(RhuneSupervisorDelegate& delegate,
                                            const RhuneAdvertisementEvent& event);
constexpr u32 kResponderStartUncertainty = 3000;

// These functions schedule further measurements of a running session after an advertisement. They return whether the
// command to the radio was queued.
bool sendScheduleUAPCommand(RhuneSupervisorDelegate& delegate, RhuneServiceHandle& radio,
                            const RhuneAdvertisementEvent& event, u16 session);
bool sendScheduleGRUAPCommand(RhuneServiceHandle& radio, u16 session, u8 parameter, u64 start);

// An update of a session, which ends with an event of the radio. Another update can only begin afterwards. If the event
// was lost, or came before the answer to the command, the update counts as ended after a second.
class SessionUpdate {
 public:
  void begin() { start_ = HMX_get_time(); }
  bool end() { return std::exchange(start_, 0); }  // returns false if there was no update
  bool has_begun() const { return start_; }        // remains true if the event was lost
  bool is_pending() const { return start_ && HMX_get_time() - start_ < kMaxDuration; }

 private:
  static constexpr u64 kMaxDuration = 1'000'000;  // in microseconds
  u64 start_ = 0;
};
