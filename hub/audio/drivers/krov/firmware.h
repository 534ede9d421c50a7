// Loads the audio processor's firmware. Its first and last segments are no memory but registers with their values, which
// are set in their turn.
#pragma once
#include <span>

#include "common/io_status.h"
#include "hub/framework/firmware/segment_mapper.h"

extern KSQMemoryWindow krov_firmware_window;  // which the image places

namespace krov {
IoStatus load(std::span<const std::byte> image, u64 most_records);  // bytes of them

struct RegisterRecord {
  u32 offset, value;
};
}  // namespace krov
