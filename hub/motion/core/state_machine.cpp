#include "hub/motion/core/state_machine.h"

#include "hub/framework/trace/events.h"
#include "hub/motion/core/log.h"

void motion_trace::trace_transition(u8 number, u32 event, u8 from, u8 to) {
  QVR_LOG("[FSM] %u,event,%u,transition,from,%u,to,%u", number, event, from, to);
  TraceEventCode code;
  code.event_class = number;
  HMX_trace_event_filtered(7, code.word, 0, 3, event, from, to);
}
