// A change of the display's power: whoever makes one waits for his turn, and has it until the end of the scope. No swap
// begins meanwhile.
#pragma once
#include "display/pipeline/unified_pipeline.h"

class UnifiedPipeline::PowerSequence {
 public:
  explicit PowerSequence(UnifiedPipeline& pipeline) : pipeline_(pipeline), ticket_(++pipeline.last_ticket_) {
    while (pipeline.served_ticket_ + 1 != ticket_) pipeline.workloop.commandSleep(&pipeline.served_ticket_);
  }
  ~PowerSequence() {
    pipeline_.served_ticket_ = ticket_;
    UPWorkloop::commandWakeup(&pipeline_.served_ticket_);
    pipeline_.kick_swap_begin();
  }
  PowerSequence(const PowerSequence&) = delete;

 private:
  UnifiedPipeline& pipeline_;
  const u32 ticket_;
};
