#include "hub/sensors/inertial/fifo_reader.h"

#include <algorithm>

void FifoReader::arm() {
  sequence_[0] = address_to_read(layout_.number);
  sequence_[1] = read_bytes(frame_size());
  interrupt_.arm(sequence_);
}

void FifoReader::requestWatermark(u32 entries) {
  entries = std::clamp(entries, 1u, layout_.most_entries);
  if (entries != watermark_ || pending_) pending_ = entries;
}

bool FifoReader::takeWatermark() {
  if (!pending_) return false;
  watermark_ = std::exchange(pending_, 0);
  return true;
}
