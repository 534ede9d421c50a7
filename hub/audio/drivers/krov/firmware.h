// Loads the audio processor's firmware. The first and last segments of the firmware are not copied to memory: they
// contain register offsets and values, which are written in order.
#pragma once
#include <span>

#include "common/io_status.h"
#include "hub/framework/firmware/segment_mapper.h"

// The audio processor's memory, into which the firmware is loaded. Defined by the image that contains this driver.
extern KSQMemoryWindow krov_firmware_window;

namespace krov {
// Loads a firmware image. Fails if its first and last segments together have more than `max_record_bytes` bytes.
IoStatus load(std::span<const std::byte> image, u64 max_record_bytes);

struct RegisterValueRecord {
  u32 offset, value;
};
}  // namespace krov
