// Describes the board to the drivers, with index numbers that are common to all boards. For an item that a board does
// not have, it returns kMissingValue or a default value.
#pragma once
#include "hub/buses/board_ports.h"

class HMXBoardTarget {
 public:
  static constexpr u32 kMissingValue = 255;

  // Starts the buses that the firmware drives without a sequencer.
  void startBuses(bool stops_after_timeout) const;

  u32 getValue(u32 index) const;
  IoStatus getPair(u32 index, u32* first, u32* second) const;

  I2CController* getBus(u32 index) const;
  I2CController* getBus0(u32) const { return nullptr; }
  u32 getBusFlag(u32 index) const;
  bool isBusFlagClear(u32 index) const { return index < kBusCount && !getBusFlag(index); }
  bool isFirst(u32 index) const { return index == 0; }
  Sequencer* getSequencerDevice(u32 index) const;
  Sequencer* getSequencerDeviceAt(u32 index) const;
  HMXRegisterPort* getBusClient(u32 index) const;

 private:
  static constexpr u32 kBusCount = 3, kI2cMasterBusIndex = 2;
};

const HMXBoardTarget& HMX_board_target();
