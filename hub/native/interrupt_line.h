// Interrupt line of the audio processor, for tests that call the interrupt handlers themselves.
#pragma once
#include "hub/audio/drivers/krov/interrupt_line.h"
#include "hub/audio/drivers/windows.h"

const u32 krov_line = 0;
inline int line_users = 0;
void InterruptLine::start(RunLoop&) {}
IoStatus InterruptLine::enable(bool on) {
  line_users += on ? 1 : -1;
  return IoStatus::ok;
}
