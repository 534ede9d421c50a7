// A change of the display's power, which is over at the end of the scope.
#pragma once
#include "display/pipeline/unified_pipeline.h"

class UnifiedPipeline::PowerSequence {
 public:
  explicit PowerSequence(UnifiedPipeline& pipeline) : pipeline_(pipeline) {
    pipeline_.queue_power_state_change();
  }
  ~PowerSequence() { pipeline_.end_power_sequence(); }
  PowerSequence(const PowerSequence&) = delete;

 private:
  UnifiedPipeline& pipeline_;
};
