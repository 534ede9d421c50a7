// Values that the host stores for the crown and sends to its device.
#pragma once
#include "sense/merva/frame.h"
#include "sense/platform/interfaces/hid_device.h"

struct merva_cal_record {
  u8 magic = 0xFF, version = 0;
  u16 size = 40, min_exposure = 1092, max_exposure = 4095;
  u16 dark[kMervaPixelCount] = {};
  u8 others[16] = {};
};
static_assert(sizeof(merva_cal_record) == 40);
extern merva_cal_record merva_calibration;

struct MervaBoardInfo {
  u32 device_name = 0x1'0000, board_revision = ~0u;
};
extern MervaBoardInfo merva_board;

extern HidPropertyStatus merva_property_status;
void merva_properties_apply();  // called once, when the host has sent all values

extern const hid_device kMervaDevice;
