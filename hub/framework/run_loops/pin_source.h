// Acts on a run loop when a pin changes, in the way that its configuration says:
//
//   GpioRunLoopEventSource data_ready_(34, 0x804);
//   data_ready_.init<&Compass::drain>(this);
//   run_loop.addEventSource(data_ready_);
//   data_ready_.enable();
#pragma once
#include "hub/framework/run_loops/run_loop.h"
#include "kernel/devices/peripherals/dev_pins.h"

class GpioRunLoopEventSource : public RunLoopEventSource {
 public:
  struct Options {
    u8 mode = 0;       // 1: a pin that bounces
    u32 settling = 0;  // for how long, in microseconds
    bool is_one_shot = false;
  };

  constexpr GpioRunLoopEventSource(u16 pin, u32 configuration)
      : GpioRunLoopEventSource(pin, configuration, {}) {}
  constexpr GpioRunLoopEventSource(u16 pin, u32 configuration, const Options& options)
      : RunLoopEventSource{}, pin_(pin), configuration_(configuration), options_(options) {}

  // In interrupt context. Whether the run loop has to act.
  void set_filter(bool (*filter)(void* context), void* context) {
    filter_ = filter;
    filter_context_ = context;
  }

  void enable();  // a one-shot source again after each time
  void disable();
  bool is_high() const;                         // the pin, now
  u64 last_time() const { return last_time_; }  // microseconds

 private:
  static void take_interrupt(void* source);

  const u16 pin_;
  const u32 configuration_;
  const Options options_;
  bool (*filter_)(void* context) = nullptr;
  void* filter_context_ = nullptr;
  u64 last_time_ = 0;
  bool is_armed_ = false;
};

void HMX_event_source_enable(GpioRunLoopEventSource& source) = delete;  // it would not hear its pin
