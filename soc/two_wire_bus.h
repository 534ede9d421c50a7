// A two-wire serial bus and the chips that are connected to it. A bus controller or a sequencer executes words on the
// bus and waits as long as the transfer takes.
#pragma once
#include <map>
#include <vector>

#include "common/two_wire_word.h"
#include "soc/core/time.h"

namespace soc {

class TwoWireChip {
 public:
  virtual ~TwoWireChip() = default;

  // Return whether the chip acknowledges its address or a byte.
  virtual bool start(bool reading) = 0;
  virtual bool write(u8 byte) = 0;
  virtual u8 read() = 0;
  virtual void stop() {}

  Time clock_stretch = 0;  // how long the chip stretches the clock for each byte
};

class TwoWireBus {
 public:
  void connect(u32 address, TwoWireChip& chip) { chips_[address] = &chip; }
  void disconnect(u32 address);

  struct Result {
    bool acknowledged;
    Time duration;
  };
  Result execute(TwoWireWord word, std::vector<u8>& received);

 private:
  bool address(u32 byte);
  void release();

  std::map<u32, TwoWireChip*> chips_;
  TwoWireChip* addressed_ = nullptr;
};

}  // namespace soc
