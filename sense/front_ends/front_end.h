// Common parts of all front ends. Only the front end's thread changes the chip's state; it handles frames and requests,
// and other threads only store requests. A chip that fails or stops responding is restarted until it works.
#pragma once
#include "common/saturating.h"
#include "kernel/threads/semaphore.h"
#include "sense/front_ends/frame_channel.h"
#include "sense/front_ends/read_back.h"
#include "sense/platform/interfaces/probes.h"

class FrontEnd {
 public:
  void switch_on();  // switches the front end on; it is never switched off again
  bool is_on() const { return is_on_; }
  // Called by the front end's thread: waits for a frame or a request and handles all of them.
  void handle_next_event();
  void wake() { ignore(KSQ_semaphore_signal(&request_)); }
  // Returns whether the chip has sent nothing since the watchdog expired.
  bool is_unresponsive() const { return is_silent_; }
  void restart();              // called when the chip has failed
  void on_watchdog_timeout();  // called by the watchdog
  void reset_max_queued_frames() { channel_.reset_max_queued_frames(); }
  ReadBackBuffer read_back;  // register values for the host
  bool is_direct = false;    // the host controls the chip directly; other users get no frames

 protected:
  enum class Fault { restart, timeout, overflow };

  constexpr explicit FrontEnd(FrameChannel& channel, u32 probe = kPerfProbeCount)
      : channel_(channel), probe_(probe) {}
  ~FrontEnd() = default;

  // `watchdog`: number of the watchdog, which calls on_watchdog_timeout() when no frames arrive.
  void set_watchdog_number(u32 watchdog) { watchdog_ = watchdog; }
  void kick_watchdog();  // notifies the watchdog that the chip works
  bool must_restart() const { return must_restart_; }

  virtual void count(Fault fault) = 0;
  // `rise`: by how much `max_queued_frames` exceeds the highest previous value; 0: it does not.
  virtual void record_queue_level(u32 max_queued_frames, u32 rise) = 0;
  virtual void power_cycle() = 0;    // restarts the chip
  virtual bool is_idle() const = 0;  // whether the chip sends no frames
  virtual void handle_request() = 0;
  virtual bool process_next_frame() = 0;  // returns false if no frame is waiting

 private:
  FrameChannel& channel_;
  const u32 probe_;
  _ksq_semaphore request_;
  u32 watchdog_ = ~0u;  // number of the watchdog; ~0: none
  volatile bool must_restart_ = false, is_silent_ = false;
  bool is_on_ = false;
  SaturatingCounter max_queue_level_;
};
