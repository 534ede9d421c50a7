// Raises an interrupt of the sensing coprocessor at each frame of the display, if the firmware has enabled this.
#pragma once
#include "soc/alarm.h"
#include "soc/storage.h"

namespace soc {

class DisplaySync : public RegisterStorage {
 public:
  DisplaySync(ChipInterface& chip, u32 line);

  Time period = kSecond / 60;

  void write(u64 offset, int width, u64 value) override;

 private:
  ChipInterface& chip_;
  const u32 line_;
  Alarm frame_;
};

}  // namespace soc
