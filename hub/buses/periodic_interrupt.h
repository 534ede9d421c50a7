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
#pragma once
#include "hub/buses/register_port.h"
#include "hub/framework/run_loops/run_loop.h"

class IOPeriodicIntr {
 public:
  static constexpr u32 kFrames = 2;  // that may wait

  template <auto function, typename Object>
  void init(Object* object) {
    handler_ = call_member<function, Object>;
    context_ = object;
  }
  void attach(RunLoop& run_loop, HMXRegisterPort& port);

  void arm(HMXSequence sequence, u32 frames = kFrames, u32 trigger = 1);  // the sequence stays where it is
  void disarm();
  void collect(u32 frames);  // before it is called; takes effect at once, until it is armed anew
  bool fetch(std::span<std::byte> frame, u64& time);

  bool is_armed() const { return is_armed_; }

 private:
  void onEvent();

  u32 (*handler_)(void* context) = nullptr;
  void* context_ = nullptr;
  HMXRegisterPort* port_ = nullptr;
  RunLoopEventSource source_{};
  HMXSequence sequence_;
  bool is_armed_ = false;
};
