// Reads a chip's FIFO: each time the chip's pin signals enough data, the sequencer copies the FIFO into a frame in
// memory. The driver is then called on its run loop, after one frame or after as many frames as it has requested with
// set_frames_per_interrupt():
//
//   fifo_.init<&Gyroscope::drain>(this);
//   fifo_.attach(run_loop, port);
//   fifo_.arm(sequence);  // the sequence reads the FIFO
//
//   bool Gyroscope::drain() {
//     while (fifo_.pop_frame(frame_, time)) ...
//     return true;  // continue; false: drain() has called arm() or disarm() itself
//   }
//
// When one driver wakes the core, all other drivers are called as well, so that they need not wake the core soon after.
//
// The sequencer is triggered by the rising edge of the pin, so arm() must be called before the chip's FIFO starts. If the
// chip did not answer for a while, its FIFO was not emptied and the pin stays high forever. A driver that has set the
// expected period is therefore also called when no frame arrives, so that it can restart the chip.
#pragma once
#include <algorithm>

#include "hub/buses/register_port.h"
#include "hub/framework/run_loops/run_loop.h"

// Returns whether the data consists only of ones, which is what the bus reads if the chip does not answer.
inline bool is_all_ones(Bytes bytes) {
  return std::ranges::all_of(bytes, [](std::byte byte) { return byte == std::byte{0xFF}; });
}

class IOPeriodicIntr {
 public:
  static constexpr u32 kMaxStoredFrames = 2;  // number of frames that can be stored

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

  void arm(HMXSequence sequence, u32 frames = kMaxStoredFrames,
           u32 trigger = 1);  // `sequence` must stay valid
  void disarm();
  // Sets the number of frames after which the driver is called. The number applies immediately; the next call of arm()
  // resets it to 1.
  void set_frames_per_interrupt(u32 frames);
  void set_expected_period(
      u64 period);  // microseconds between two calls of the driver; 0: the calls are not regular
  bool pop_frame(std::span<std::byte> frame, u64& time);

  // Reads registers on behalf of the host. If the FIFO is among them, this removes samples from it, perhaps only a part
  // of the last sample. The chip is then restarted, so that the next frame begins with a whole sample.
  IoStatus read_registers(HMXRegisterPort& port, u32 number, std::span<std::byte> out);

  bool is_armed() const { return is_armed_; }
  // Returns whether the event that the driver currently handles has woken the core.
  bool has_woken_core() const { return has_woken_core_; }

 private:
  void onEvent();
  void restart_missing_data_timer();
  void on_missing_data_timeout();
  void read_other_sensors_early();

  u32 (*handler_)(void* context) = nullptr;
  u32 (*restart_)(void* context) = nullptr;
  void* context_ = nullptr;
  HMXRegisterPort* port_ = nullptr;
  RunLoopEventSource source_{};
  TimerRunLoopEventSource missing_data_timer_{};
  u64 period_ = 0;
  u32 collected_ = 1;  // number of frames that one signal of the port reports
  u32 restarts_ = 0;   // number of times that the silent chip was restarted since the last frame
  bool has_frames_ = false, has_woken_core_ = false;
  IOPeriodicIntr* next_ = nullptr;  // next object in the list of all attached objects
  HMXSequence sequence_;
  bool is_armed_ = false;
};
