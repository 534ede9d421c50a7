// Triggers an action on a run loop when a pin changes. The pin's configuration selects the kind of change:
//
//   GpioRunLoopEventSource data_ready_(34, 0x804);
//   data_ready_.init<&Compass::drain>(this);
//   run_loop.addEventSource(data_ready_);
//   data_ready_.enable();
#pragma once
#include "hub/framework/run_loops/run_loop.h"
#include "kernel/drivers/peripherals/dev_pins.h"

class GpioRunLoopEventSource : public RunLoopEventSource {
 public:
  struct Options {
    u8 mode = 0;       // 1: debounces the pin
    u32 settling = 0;  // debounce time in microseconds
    bool is_one_shot = false;
  };

  constexpr GpioRunLoopEventSource(u16 pin, u32 configuration)
      : GpioRunLoopEventSource(pin, configuration, {}) {}
  constexpr GpioRunLoopEventSource(u16 pin, u32 configuration, const Options& options)
      : RunLoopEventSource{}, pin_(pin), configuration_(configuration), options_(options) {}

  // Called in interrupt context. The action only runs if the filter returns true.
  void set_filter(bool (*filter)(void* context), void* context) {
    filter_ = filter;
    filter_context_ = context;
  }

  void enable();  // a one-shot source has to be enabled again after each event
  void disable();
  bool is_high() const;                                   // current level of the pin
  u64 last_edge_time() const { return last_edge_time_; }  // in microseconds

 private:
  static void on_interrupt(void* source);

  const u16 pin_;
  const u32 configuration_;
  const Options options_;
  bool (*filter_)(void* context) = nullptr;
  void* filter_context_ = nullptr;
  u64 last_edge_time_ = 0;
  bool is_armed_ = false;
};

// Deleted, because the function for other event sources would not enable the pin's interrupt.
void HMX_event_source_enable(GpioRunLoopEventSource& source) = delete;
