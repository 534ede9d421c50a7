// The general-purpose DMA controller: each channel copies memory according to a list of descriptors.
#pragma once
#include <array>
#include <functional>

#include "soc/chip_interface.h"
#include "soc/storage.h"

namespace soc {

class DmaController : public RegisterStorage {
 public:
  static constexpr u32 kChannelCount = 15;
  static constexpr Time kSegmentTime = 200, kByteTime = 1;

  DmaController(ChipInterface& chip, u32 line) : chip_(chip), line_(line) {}

  u64 read(u64 offset, int width) override;
  void write(u64 offset, int width, u64 value) override;

  void set_power(bool on);  // without power, accesses are errors and all registers are lost
  bool is_stuck = false;    // memory does not respond, so copies never end
  std::function<void()> before_copy = [] {};

 private:
  struct Descriptor;
  struct Channel {
    u64 next = 0;  // address of the next descriptor
    bool is_running = false, is_done = false;
    u32 run = 0;  // distinguishes the current list from an aborted one
  };

  void start_next_descriptor(Channel& channel);
  void finish(Channel& channel, const Descriptor& descriptor);
  void update_interrupt_line();
  void check_power_on() const;

  ChipInterface& chip_;
  const u32 line_;
  bool has_power_ = true;
  std::array<Channel, kChannelCount> channels_;
};

}  // namespace soc
