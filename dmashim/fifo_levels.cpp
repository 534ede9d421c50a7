#include <algorithm>

#include "dmashim/shim_channel.h"

FifoLevels fifo_levels(TransferDirection direction, const FifoConfiguration& configuration) {
  const u32 size = configuration.size, trigger = configuration.trigger, limit = configuration.limit;
  FifoLevels levels{std::min(trigger, limit), 0};
  if (direction == kMemoryToDevice && size - trigger < trigger) {
    levels.reserve = trigger < 4 ? size - limit : std::min(trigger - 4, size - limit);
    levels.threshold = trigger;
  } else if (direction == kMemoryToDevice) {
    levels.reserve = size - std::min(size, std::max(limit, trigger + 4));
    levels.threshold = std::min(trigger + levels.reserve, size - trigger);
  }
  // The threshold must exceed the reserve: otherwise the service routine could transfer nothing, and the shim would
  // interrupt again at once.
  levels.threshold = std::max(levels.threshold, levels.reserve + 1);
  return levels;
}
