// The queue from which the display takes its frames, each with the time at which it is due. Also measures the
// difference between the clocks of the queue and of this core.
#pragma once
#include <functional>

#include "display/stream/register_stream.h"

namespace GXV {

class UPTSQ_Hal_v1 {
 public:
  struct Entry {
    u64 due = 0;  // time at which the frame is due, in ticks; 0: immediately
    u64 command = 0;
    u32 push_command = 0;
    u32 frame = 0;
    // Whether the controller measures how much this frame wears the panel; only used in always-on mode.
    bool measures_wear_in_always_on_mode = false;
  };

  explicit UPTSQ_Hal_v1(VelkoRegisterStream& stream) : stream_(stream) {}

  void start_timebase();
  void detect_timebase_offset_fast();
  s64 offset() const { return offset_; }  // clock of this core minus clock of the queue, in ticks
  std::function<void(s64 ticks)> on_offset_measured{};  // called after each measurement
  void post(const Entry& entry);
  void request_mode_change();  // asks the controller to enter normal mode, or to leave it (run_modes.h)

 private:
  VelkoRegisterStream& stream_;
  s64 offset_ = 0;
  bool measures_offset_ = true;
};

}  // namespace GXV
