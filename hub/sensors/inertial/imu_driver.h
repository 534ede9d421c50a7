// Driver of a chip with an accelerometer and a gyroscope. Both are separate services, which handle their clients and
// call this driver to access the chip.
#pragma once
#include "hub/sensors/base/sensor.h"

class HMXImuDriver : public HMXService {
 public:
  enum Part : u32 { kAccelerometer = 0, kGyroscope = 1, kPartCount };

  virtual IoStatus readIdentity() = 0;  // returns ok if the driver's chip is present
  virtual IoStatus setPartEnabled(u32 part, bool on) = 0;
  virtual IoStatus configureRates(u32 part, u32 interval, u32 latency, u32 mode, u32 secondary_interval) = 0;
  virtual IoStatus getInterval(u32 part, u32& interval) = 0;
  virtual IoStatus readChipState(u32 part, Writer& out) = 0;
  virtual u32 scaleSample(u32 part, u32 counts) = 0;
  virtual IoStatus setDataInterrupt(u32 part, bool on) = 0;
  virtual IoStatus setRange(u32 part, u32 range) = 0;
  virtual IoStatus getRange(u32 part, u32& range) = 0;
  virtual IoStatus rangeTable(u32 part, Writer& out) = 0;
  virtual IoStatus setFilter(u32 part, u32 filter) = 0;
  virtual IoStatus getFilter(u32 part, u32& filter) = 0;
  virtual IoStatus filterTable(u32 part, Writer& out) = 0;
  virtual IoStatus setMode(u32 part, u32 mode) = 0;
  virtual IoStatus getMode(u32 part, u32& mode) = 0;
  // Called before a part is switched on, and after it was switched off (`on` is false: there is nothing to restore).
  virtual IoStatus restoreRegisters(u32 part, bool on) = 0;
  virtual IoStatus runSelfTest(u32 part, SensorTestMode from, u32 to, Bytes configuration) = 0;
  virtual bool canChangeOperatingMode(u32 part, u32 feature) = 0;
  virtual RegisterList registerDumpList() = 0;
  virtual void printStatus(u32 section, TaggedWriter& out) = 0;
  virtual IoStatus readRegister(u32 number, std::span<std::byte> buffer) = 0;
  virtual IoStatus writeRegister(u32 number, Bytes data) = 0;

 protected:
  ~HMXImuDriver() = default;
};
