// A chip's FIFO, which the sequencer empties into frames in memory each time the chip's pin says that enough has come
// together. The driver is called on its run loop to take them, as soon as one is there or as many as it collects:
//
//   fifo_.init<&Gyroscope::drain>(this);
//   fifo_.attach(run_loop, port);
//   fifo_.arm(kReadFifo);
//
//   bool Gyroscope::drain() {
//     while (fifo_.fetch(frame_, time)) ...
//     return true;  // the same again; false: it has armed it anew, or stopped it
//   }
//
// Whoever wakes the core has the others hand over what they have collected so far: then they need not wake it soon, too.
//
// The sequencer waits for the pin to rise. If a chip was silent for a while, nobody has emptied its FIFO, and the pin stays
// up for good. Who has said how often frames come is therefore told when none does, to start the chip again.
#pragma once
#include <algorithm>

#include "hub/buses/register_port.h"
#include "hub/framework/run_loops/run_loop.h"

// What a chip seems to say that does not answer.
inline bool is_silence(Bytes bytes) {
  return std::ranges::all_of(bytes, [](std::byte byte) { return byte == std::byte{0xFF}; });
}

class IOPeriodicIntr {
 public:
  static constexpr u32 kFrames = 2;  // that may wait

  template <auto drain, typename Object>
  void init(Object* object) {
    handler_ = call_member<drain, Object>;
    context_ = object;
  }
  template <auto drain, auto restart, typename Object>
  void init(Object* object) {
    init<drain>(object);
    restart_ = call_member<restart, Object>;
  }
  void attach(RunLoop& run_loop, HMXRegisterPort& port);

  void arm(HMXSequence sequence, u32 frames = kFrames, u32 trigger = 1);  // the sequence stays where it is
  void disarm();
  void collect(u32 frames);  // before it is called; takes effect at once, until it is armed anew
  void expect(u64 period);   // microseconds from one call to the next; 0: none comes
  bool fetch(std::span<std::byte> frame, u64& time);

  bool is_armed() const { return is_armed_; }
  bool has_woken_core() const { return has_woken_core_; }  // with this call
  bool is_early() const { return is_early_; }              // there may be less than what it collects

 private:
  void onEvent();
  void watch();
  void notice_silence();
  void share_wakeup();

  u32 (*handler_)(void* context) = nullptr;
  u32 (*restart_)(void* context) = nullptr;
  void* context_ = nullptr;
  HMXRegisterPort* port_ = nullptr;
  RunLoopEventSource source_{};
  TimerRunLoopEventSource silence_{};
  u64 period_ = 0;
  u32 collected_ = 1;  // frames
  u32 restarts_ = 0;   // since it was heard
  bool is_heard_ = false, has_woken_core_ = false;
  bool will_be_early_ = false, is_early_ = false;
  IOPeriodicIntr* next_ = nullptr;  // of all that are attached
  HMXSequence sequence_;
  bool is_armed_ = false;
};
