#include "hub/buses/board_target.h"

#include "hub/framework/devices.h"
#include "hub/framework/startup.h"

const HMXBoardTarget& HMX_board_target() {
  static constexpr HMXBoardTarget board;
  return board;
}

void HMXBoardTarget::startBuses(bool stops_after_timeout) const {
  for (u32 index = 0; index < kBusCount; ++index)
    if (I2CController* const bus = getBus(index)) bus->start(stops_after_timeout);
}

void HMX_board_late_init() { HMX_board_target().startBuses(false); }

u32 HMXBoardTarget::getValue(u32 index) const {
  constexpr u32 kLightSensorsPin = 39;
  return index == 0 ? kLightSensorsPin : kMissingValue;
}

IoStatus HMXBoardTarget::getPair(u32 index, u32* first, u32* second) const {
  const bool is_known = index == 0;
  if (first) *first = is_known ? 2 : ~0u;
  if (second) *second = is_known ? 3 : ~0u;
  return is_known ? IoStatus::ok : IoStatus::unsupported;
}

I2CController* HMXBoardTarget::getBus(u32 index) const {
  return index == kI2cMasterBusIndex ? &i2c_master : nullptr;
}
u32 HMXBoardTarget::getBusFlag(u32 index) const { return index < kI2cMasterBusIndex ? 0 : 1; }

Sequencer* HMXBoardTarget::getSequencerDeviceAt(u32 index) const {
  constexpr u32 kFirst = 3, kCount = 2;
  return index < kCount ? &sequencers[kFirst + index] : nullptr;
}
Sequencer* HMXBoardTarget::getSequencerDevice(u32 index) const {
  return index == 0 ? getSequencerDeviceAt(0) : nullptr;
}

HMXRegisterPort* HMXBoardTarget::getBusClient(u32 index) const {
  enum : u32 { kLight = 0, kAmplifier = 11 };
  switch (index) {
    case kLight: return &light_sensor_port;
    case kAmplifier: return &amplifier_port;
    default: return nullptr;
  }
}
