#include "hub/motion/core/state_machine.h"

#include "hub/framework/trace/events.h"

void motion_trace::transition(u8 number, u32 event, u8 from, u8 to) {
  TraceEventCode code;
  code.event_class = number;
  HMX_trace_event_filtered(7, code.word, 0, 3, event, from, to);
}
