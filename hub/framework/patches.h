// Values that the host's loader can set in the always-on image, in addition to those of every image.
#pragma once
#include <array>

#include "kernel/image/patch.h"

extern "C" {
extern Patch<u32> hub_patch_nap_enable;    // whether the image may idle
extern Patch<u32> hub_patch_board_target;  // if not 0, a second table of pins is applied after the usual one
extern Patch<u32> hub_patch_acceleration_history;  // size of the accelerometer's history in bytes
// If 0, sensors deliver no samples until kDeliversUncalibratedSamples is set.
extern Patch<u8> hub_patch_calibrates;
extern Patch<u64> hub_patch_dram_code;  // physical address of the code that the host loads into DRAM
extern Patch<u64> hub_patch_dram_data;  // physical address of the data that the host loads into DRAM
extern Patch<std::array<u8, 32>> hub_patch_random_entropy;
extern Patch<u64> hub_patch_chip_id;  // identifies the chip; must not be 0
extern Patch<u64> hub_patch_random_nonce;
extern Patch<u32> hub_patch_has_baseband;
extern Patch<u32> hub_patch_radio_disabled;
// Debug options of the audio service. Bit 31: all nodes are disabled; bits 3 and 4: haptic debugging off and on.
extern Patch<u32> hub_patch_audio_debug;
extern Patch<u32> hub_patch_converter;  // whether the analog-to-digital converter is used
extern Patch<u32> hub_patch_battery_channel;
extern Patch<u32> hub_patch_display_channel;
extern Patch<u32> hub_patch_battery_log;  // whether each sample of the battery's current is logged
}
