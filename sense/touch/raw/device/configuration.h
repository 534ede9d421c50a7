// What the host hands over about this watch's glass: its product, its calibrations and the tables of the model.
#pragma once
#include "sense/platform/interfaces/hid_device.h"
#include "sense/touch/raw/glass/frame.h"

extern u32 tulvo_cfg_status;  // a nibble for each calibration, and a bit for the cover's

u32 tulvo_cfg_set(u16 selector, comm_iovec* value);
u32 tulvo_cfg_set_dma(u16 selector, u64 address, u32 length);
u32 tulvo_cfg_get_product_size(u16 selector, comm_iovec* value);

// Parts of the parameters, by number; empty: there is none.
std::span<const u8> tulvo_param_area(u32 index);
// How much noise lifts each node: as calibrated, or as usual for the size of the sensor.
NodeImage common_mode_pattern(s32 rows);
