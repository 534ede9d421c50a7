#include "display/mipi/device.h"

bool PYXMIPIDevice::handleStart(ZLKService* provider) {
  if (!_ZLKDynamicCast<VelkoPYXSynopsysMIPIDSIController>(provider)) return false;
  setPropertyByName("name", ZLKString::withCStringNoCopy("pyxav-device"));
  return true;
}
