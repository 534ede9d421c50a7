// Creates the data in which the host stores the settings with which the built-in display was used last
// (display/service/boot_loader/preset.h).
#pragma once
#include <vector>

#include "display/service/boot_loader/preset.h"

namespace host {

std::vector<u8> encode_display_preset(const DisplayPreset::Mode& mode, float value,
                                      u32 flags = 1 << 0 | 1 << 4, u32 version = 1);

}  // namespace host
