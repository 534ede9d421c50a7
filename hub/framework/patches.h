// What the host's loader tells the always-on image, besides what it tells every image.
#pragma once
#include <array>

#include "kernel/boot/patch.h"

extern "C" {
extern Patch<u32> hub_patch_nap_enable;            // the image may idle
extern Patch<u32> hub_patch_board_target;          // of a second table of pins
extern Patch<u32> hub_patch_acceleration_history;  // bytes that the accelerometer's endpoint keeps
extern Patch<u8> hub_patch_calibrates;             // sensors correct their values
extern Patch<u64> hub_patch_dram_code;             // physical, where the host has put __ETEXT
extern Patch<u64> hub_patch_dram_data;             // and __EDATA
extern Patch<std::array<u8, 32>> hub_patch_random_entropy;
extern Patch<u64> hub_patch_chip_id;  // not 0
extern Patch<u64> hub_patch_random_nonce;
extern Patch<u32> hub_patch_has_baseband;
extern Patch<u32> hub_patch_radio_disabled;
extern Patch<u32> hub_patch_audio_debug;  // bit 31 zombie mode, 3 and 4 haptic debugging off and on
extern Patch<u32> hub_patch_converter;    // the analog-to-digital converter is used, and these inputs of it
extern Patch<u32> hub_patch_battery_channel;
extern Patch<u32> hub_patch_display_channel;
extern Patch<u32> hub_patch_battery_log;  // each sample of the battery's current becomes a line
}
