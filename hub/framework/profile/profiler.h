// Records events for the host. Each profiler has several slots of 32 bits, which the host sets. Each bit enables the
// recording of one kind of event. This example records an event if bit 3 of slot 0 is set:
//
//   if (Profiler* const profiler = HMX_profiler_get(6)) HMX_profile_event6(profiler, 0, 3, 60, bytes, 0, 0, 0);
#pragma once
#include <array>

#include "common/io_status.h"
#include "common/writer.h"
#include "hub/framework/profile/protocol.h"

class Profiler {
 public:
  static constexpr u32 kMaxSlots = 11;

  constexpr Profiler(u32 index, u32 slots) : index(index), slots_(slots) {}

  void reset() { values_ = {}; }
  IoStatus configure(const ProfileConfiguration& wanted);
  bool list(Writer& out) const;  // returns false if there is no room
  bool is_event_enabled(u32 slot, u32 bit) const {
    return slot < slots_ && bit < 32 && values_[slot] >> bit & 1;
  }

  const u32 index;

 private:
  const u32 slots_;
  std::array<u32, kMaxSlots> values_{};
};

Profiler* HMX_profiler_get(u32 index);  // null if there is no such profiler

// An image can define this function to record events before the host requests any. The text has the format of
// kProfileConfigureByText (protocol.h). Entries that begin with a plus sign apply before the services are ready.
const char* HMX_profile_configuration_text();  // null if the image has no such text

// Records why the host was woken. At present, no code in the hub records such events.
class WakeProfiler final : public Profiler {
 public:
  static constexpr u32 kProfilerIndex = 10, kReasonCount = 64;

  constexpr WakeProfiler() : Profiler(kProfilerIndex, 1) {}

  std::array<u32, kReasonCount> wakes{};  // number of wake-ups for each reason
};
void HMX_profile_wake(Profiler* profiler, u32 reason, const void* endpoint);

// These functions record events of the link to the baseband.
void HMX_profile_event6(Profiler* profiler, u32 identifier, u32 event_class, u32 subclass, u32 first,
                        u32 second, u32 third, u32 fourth);
void HMX_profile_data6(Profiler* profiler, u32 identifier, u32 event_class, u32 subclass, const void* data,
                       u32 length);

// These functions record events of haptics and motion.
void HMX_profile_event11(Profiler* profiler, u32 event_class, u32 first, u32 second, u32 third, u32 fourth,
                         u32 fifth);
void HMX_profile_short_data11(Profiler* profiler, u32 type, const void* data, u32 length);
