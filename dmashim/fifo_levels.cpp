#include <algorithm>

#include "dmashim/shim_channel.h"

FifoLevels fifo_levels(Direction direction, const FifoConfiguration& configuration) {
  const u32 size = configuration.size, trigger = configuration.trigger, limit = configuration.limit;
  FifoLevels levels{std::min(trigger, limit), 0};
  if (direction == kMemoryToDevice) {
    if (size - trigger < trigger) {
      levels.reserve = trigger < 4 ? size - limit : std::min(trigger - 4, size - limit);
      levels.threshold = trigger;
    } else {
      const u32 kept_filled = std::max(limit, trigger + 4);
      levels.reserve = size > kept_filled ? size - kept_filled : 0;
      levels.threshold = std::min(trigger + levels.reserve, size - trigger);
    }
  }
  levels.reserve = std::min(levels.reserve, size - 1);
  levels.threshold =
      std::max(levels.threshold, levels.reserve + 1);  // or service would be asked for without need
  return levels;
}
