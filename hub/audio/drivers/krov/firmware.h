// Loads the audio processor's firmware. Its first and last segments do not contain memory, but registers with their
// values, which are written in order.
#pragma once
#include <span>

#include "common/io_status.h"
#include "hub/framework/firmware/segment_mapper.h"

extern KSQMemoryWindow krov_firmware_window;  // placed by the image

namespace krov {
// `most_records`: limit for the register segments, in bytes.
IoStatus load(std::span<const std::byte> image, u64 most_records);

struct RegisterRecord {
  u32 offset, value;
};
}  // namespace krov
