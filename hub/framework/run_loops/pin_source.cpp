#include "hub/framework/run_loops/pin_source.h"

#include "hub/framework/devices.h"
#include "kernel/assert.h"

void GpioRunLoopEventSource::enable() {
  HMX_event_source_enable(static_cast<RunLoopEventSource&>(*this));
  if (std::exchange(is_armed_, true)) return;
  const KSQ_pin_interrupt interrupt{options_.mode, on_interrupt, this, options_.settling};
  KSQ_require(pins.configure(pin_, configuration_, &interrupt));
}

void GpioRunLoopEventSource::disable() {
  if (std::exchange(is_armed_, false)) ignore(pins.set_interrupt_masked(pin_, true));
}

bool GpioRunLoopEventSource::is_high() const {
  u8 level = 0;
  ignore(pins.get_level(pin_, &level));
  return level;
}

void GpioRunLoopEventSource::on_interrupt(void* context) {
  GpioRunLoopEventSource& source = *static_cast<GpioRunLoopEventSource*>(context);
  source.last_edge_time_ = HMX_get_time();
  if (source.options_.is_one_shot) source.disable();
  if (!source.filter_ || source.filter_(source.filter_context_)) source.signal();
}
