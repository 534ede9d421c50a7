#include "hub/audio/drivers/krov/interrupt_line.h"

#include "hub/audio/drivers/component.h"
#include "kernel/devices/interrupt_lines.h"

void InterruptLine::start(RunLoop& run_loop) {
  interrupt_event_.init<&InterruptLine::run_handler>(this);
  run_loop.addEventSource(interrupt_event_);
  KSQ_interrupt_attach(line_, handle_interrupt, this);
}

IoStatus InterruptLine::enable(bool on) {
  return users_.modifyRefCountAndCb(on, [this](bool on) {
    const KSQ_status status = on ? KSQ_interrupt_enable(line_) : KSQ_interrupt_disable(line_);
    return KSQ_ST_IS_ERROR(status) ? IoStatus::device_error : IoStatus::ok;
  });
}

void InterruptLine::handle_interrupt(void* context) {
  InterruptLine& line = *static_cast<InterruptLine*>(context);
  ignore(KSQ_interrupt_disable(line.line_));
  line.interrupt_event_.signal();
}

void InterruptLine::run_handler() {
  const LockGuard guard(audio_drivers_lock);
  serve_();
  if (users_) ignore(KSQ_interrupt_enable(line_));
}
