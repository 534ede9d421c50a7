// Puts an image into a core's memory, as the host does before it starts a coprocessor:
//
//   host::Image image("minimal");
//   image.patches().set('SOC_', 0x8301);
//   host::load(image, chip.core, address);
//   chip.start(address);
#pragma once
#include "host/image/image.h"
#include "soc/core/core.h"

namespace host {

// Loads the image at any page-aligned physical address. Writes all image.memory_size() bytes.
void load(const Image& image, soc::Core& core, u64 address);

}  // namespace host
