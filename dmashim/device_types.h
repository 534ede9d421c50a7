// Describes each type of device that is connected through the shims, indexed by DeviceType.
#pragma once
#include "dmashim/protocol.h"

struct DeviceKind {
  u8 shim;
  bool transmits, receives;
  u8 first_endpoint;
  u8 max_devices;
};

constexpr DeviceKind kDevices[kDeviceTypeCount] = {
    /* kSpi           */ {0, true, true, 20, 10},
    /* kUart          */ {1, true, true, 60, 15},
    /* kMca           */ {2, true, true, 40, 20},
    /* kDpa           */ {2, true, false, 100, 10},
    /* kPdm           */ {2, false, true, 90, 5},
    /* kAlwaysOnKrov  */ {4, true, true, 140, 20},
    /* kAlwaysOnReserved */ {4, true, true, 180, 15},
    /* kAlwaysOnPdm   */ {3, false, true, 210, 5},
};

// Returns a device's transmitting endpoint; the next one is its receiving endpoint. MCA devices from 10 on have a
// separate range.
constexpr u32 endpoint_of_device(DeviceType type, u32 device) {
  const u32 first = type == kMca && device >= 10 ? 100 : kDevices[type].first_endpoint;
  return first + 2 * device;
}
