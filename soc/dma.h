// The general-purpose DMA controller: each channel copies along a list of descriptors in memory.
#pragma once
#include <array>
#include <functional>

#include "soc/storage.h"
#include "soc/surroundings.h"

namespace soc {

class DmaController : public Storage {
 public:
  static constexpr u32 kChannels = 15;
  static constexpr Time kTimeOfSegment = 200, kTimeOfByte = 1;

  DmaController(Surroundings& chip, u32 line) : chip_(chip), line_(line) {}

  u64 read(u64 offset, int width) override;
  void write(u64 offset, int width, u64 value) override;

  void set_power(bool on);  // without it nobody may speak to it, and it forgets all that it was told
  bool is_stuck = false;    // the memory does not answer
  std::function<void()> before_copy = [] {};

 private:
  struct Descriptor;
  struct Channel {
    u64 next = 0;  // descriptor
    bool is_running = false, is_done = false;
    u32 run = 0;  // an abort makes the copy under way worthless
  };

  void advance(Channel& channel);
  void finish(Channel& channel, const Descriptor& descriptor);
  void update_line();
  void expect_power() const;

  Surroundings& chip_;
  const u32 line_;
  bool has_power_ = true;
  std::array<Channel, kChannels> channels_;
};

}  // namespace soc
