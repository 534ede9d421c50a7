#include "hub/framework/patches.h"

PATCH_RECORD Patch<u32> hub_patch_nap_enable{.tag = 'napE', .value = 1};
PATCH_RECORD Patch<u32> hub_patch_board_target{.tag = 'BEVt'};
PATCH_RECORD Patch<u32> hub_patch_acceleration_history{.tag = 'aclH'};
PATCH_RECORD Patch<u8> hub_patch_calibrates{.tag = 'nCal', .value = 1};
PATCH_RECORD Patch<u64> hub_patch_dram_code{.tag = 'EC0p'};
PATCH_RECORD Patch<u64> hub_patch_dram_data{.tag = 'ED0p'};
PATCH_RECORD Patch<std::array<u8, 32>> hub_patch_random_entropy{.tag = 'PRNG'};
PATCH_RECORD Patch<u64> hub_patch_chip_id{.tag = 'ECID', .value = 1};
PATCH_RECORD Patch<u64> hub_patch_random_nonce{.tag = 'NONC'};
PATCH_RECORD Patch<u32> hub_patch_has_baseband{.tag = 'bbOn'};
PATCH_RECORD Patch<u32> hub_patch_radio_disabled{.tag = 'disR'};
PATCH_RECORD Patch<u32> hub_patch_audio_debug{.tag = 'adbg'};
PATCH_RECORD Patch<u32> hub_patch_converter{.tag = 'coex', .value = 1};
PATCH_RECORD Patch<u32> hub_patch_battery_channel{.tag = 'adcB', .value = 1};
PATCH_RECORD Patch<u32> hub_patch_display_channel{.tag = 'adcD', .value = 1};
PATCH_RECORD Patch<u32> hub_patch_battery_log{.tag = 'adcL'};
