// What all front ends have in common. Whatever changes a chip's state happens on its thread, which serves frames and
// requests; everybody else only says what is wanted. A chip that is of no use, or silent, is started again until it is well.
#pragma once
#include "kernel/threads/semaphore.h"
#include "sense/front_ends/frame_channel.h"
#include "sense/platform/interfaces/probes.h"

class FrontEnd {
 public:
  void switch_on();  // for good
  bool is_on() const { return is_on_; }
  void serve();  // its thread: waits for a frame or a request, and does all that there is to do
  void wake() { ignore(KSQ_semaphore_signal(&request_)); }
  void restart();       // the chip is of no use any more
  void note_silence();  // the watchdog's
  void forget_most_queued() { channel_.forget_most_queued(); }
  bool is_direct = false;  // the host drives the chip itself; nobody else gets a frame

 protected:
  enum class Trouble { restart, silence, overflow };

  constexpr explicit FrontEnd(FrameChannel& channel, u32 probe = kPerfProbes)
      : channel_(channel), probe_(probe) {}
  ~FrontEnd() = default;

  void begin_watch(u32 watchdog) { watchdog_ = watchdog; }  // which calls note_silence()
  void tell_watch();                                        // that the chip is well
  bool must_restart() const { return must_restart_; }

  virtual void count(Trouble trouble) = 0;
  virtual void note_queue_level(u32 most_queued) = 0;
  virtual void power_cycle() = 0;       // the chip begins anew
  virtual bool is_resting() const = 0;  // it sends no frames
  virtual void serve_request() = 0;
  virtual bool take_next() = 0;  // false: no frame waits

 private:
  FrameChannel& channel_;
  const u32 probe_;
  _ksq_semaphore request_;
  u32 watchdog_ = ~0u;  // none
  volatile bool must_restart_ = false;
  bool is_on_ = false;
};
