// The host's data about the glass of this watch: the product, the calibrations, and the tables of the mathematical
// model of the glass.
#pragma once
#include "sense/platform/interfaces/hid_device.h"
#include "sense/touch/raw/glass/frame.h"

extern u32 tulvo_cfg_status;  // four status bits for each calibration, and bit 16 for the cover's calibration

u32 tulvo_cfg_set(u16 selector, comm_iovec* value);
u32 tulvo_cfg_set_dma(u16 selector, u64 address, u32 length);
u32 tulvo_cfg_get_product_size(u16 selector, comm_iovec* value);

// Returns a part of the parameters, or an empty range if the index is invalid.
std::span<const u8> tulvo_param_area(u32 index);
// Returns how strongly common-mode noise affects each node: from the calibration, or the default for the size of the
// sensor.
NodeImage common_mode_pattern(s32 rows);
