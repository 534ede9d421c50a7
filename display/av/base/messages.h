// Messages about a link. Each service forwards them to the services that are attached to it, so that they reach the
// hosts' sessions. The argument is the kind of the link, or 0 for messages about the display.
#pragma once
#include "common/types.h"

enum AVMessage : u32 {
  kAvLinkStarting = 0xE011'5000,
  kAvLinkStarted = 0xE011'5001,
  kAvLinkUpdating = 0xE011'5002,
  kAvLinkUpdated = 0xE011'5003,
  kAvLinkStopping = 0xE011'5004,
  kAvLinkStopped = 0xE011'5005,
  kAvWillWakeDisplay = 0xE011'5009,
  kAvWakeDisplay = 0xE011'500A,
  kAvDidWakeDisplay = 0xE011'500B,
  kAvWillSleepDisplay = 0xE011'500C,
  kAvSleepDisplay = 0xE011'500D,
  kAvDidSleepDisplay = 0xE011'500E,
  kAvPhysicalAddressChanged = 0xE011'500F,
  // Sent by a controller about one of its devices. The argument is the device.
  kAvDeviceAdded = 0xE011'5020,
  kAvDeviceRemoved = 0xE011'5021,
  kAvDeviceEventA = 0xE011'5022,
  kAvDeviceStartFailed = 0xE011'5023,
  kAvDeviceEventB = 0xE011'5024,
  // An interface notifies its clients that one of them has started or stopped the link.
  kAvLinkSwitched = 0xE011'5040,
};

constexpr bool is_av_message(u32 type) { return (type & 0xFFFF'C0C0) == 0xE011'4000; }
// Returns whether the message is about a link. Messages about devices are excluded.
constexpr bool is_link_message(u32 type) { return (type & 0xFFFF'C0E0) == 0xE011'4000; }
